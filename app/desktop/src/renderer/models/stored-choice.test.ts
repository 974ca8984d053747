import { AGENT_RUNTIME_REGISTRY } from '@quillmere/domain/build-registry'
import type { AgentSelection } from '@quillmere/domain/selection'
import { expect, test } from 'vitest'
import { migratedChoice, resolvedChoice } from './stored-choice.ts'

const withheld = 'kimi-k3-openrouter'
const registry = structuredClone(AGENT_RUNTIME_REGISTRY)
for (const { providers } of registry.runtimes)
  for (const { models } of providers)
    for (const model of models) if (model.id === withheld) model.availability = 'unavailable'
const known = { customModels: [], registry }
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
    'a retired model that has a successor',
    { selection: selected('skyhope', 'claude-opus-4-8-skyhope') },
    'claude-opus-4-8-zevavaduvu',
  ],
  ['a model that the service withholds', { selection: selected('openrouter', withheld) }, undefined],
  ['a model that is still there', { selection: selected('zevavaduvu', 'gpt-5.6-sol-zevavaduvu') }, undefined],
  ['a model of its own that has gone', { selection: selected('custom:gone', 'custom:gone') }, undefined],
  ['the same, without a selection', { model: 'custom:gone' }, undefined],
  ['a local model that has gone', { selection: selected('local', 'local-gpt-4') }, undefined],
])(
  'a task or chat with %s',
  (_, { model, selection }: { model?: string; selection?: AgentSelection }, today) => {
    const choice = { model: model ?? selection!.modelId, thinkingLevel: 'max', selection }
    expect(migratedChoice(choice, known)?.legacy.model).toBe(today)
    expect(resolvedChoice(choice, known).model).toBe(today ?? choice.model)
  },
)
