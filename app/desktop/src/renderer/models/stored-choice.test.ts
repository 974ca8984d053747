import { AGENT_RUNTIME_REGISTRY } from '@quillmere/domain/build-registry'
import type { AgentSelection } from '@quillmere/domain/selection'
import { expect, test } from 'vitest'
import { renewedChoice } from './stored-choice.ts'

const known = { customModels: [], registry: AGENT_RUNTIME_REGISTRY }
const selected = (providerId: string, modelId: string, effort = 'max'): AgentSelection => ({
  version: 2,
  runtimeId: 'codex',
  providerId,
  modelId,
  parameters: { effort },
})

test.each([
  ['an older name', { model: 'gpt-5.5' }, 'gpt-5.5-zevavaduvu'],
  ['a retired name', { model: 'gpt-5.3-codex' }, 'local-gpt-5.5'],
  [
    'an effort that its model has lost',
    { selection: selected('zevavaduvu', 'gpt-5.5-zevavaduvu') },
    'gpt-5.5-zevavaduvu',
  ],
  [
    'a retired model that is paid from the same balance',
    { selection: selected('skyhope', 'claude-opus-4-8-skyhope') },
    'gpt-5.6-sol-zevavaduvu',
  ],
  ['a model that is still there', { selection: selected('zevavaduvu', 'gpt-5.6-sol-zevavaduvu') }, undefined],
  ['a model of its own that has gone', { selection: selected('custom:gone', 'custom:gone') }, undefined],
  ['the same, without a selection', { model: 'custom:gone' }, undefined],
  ['a local model that has gone', { selection: selected('local', 'local-gpt-4') }, undefined],
])(
  'a task or chat with %s',
  (_, { model, selection }: { model?: string; selection?: AgentSelection }, today) => {
    const choice = { model: model ?? selection!.modelId, thinkingLevel: 'max', selection }
    expect(renewedChoice(choice, known)?.legacy.model).toBe(today)
  },
)
