// No message is lost or repeated, whatever happens meanwhile. A seed always yields the same actions, but their
// timing depends on the machine. STORM_SEEDS=3,4,5 and STORM_STEPS=200 run other and longer storms;
// STORM_BLOWS=send,stop limits them to these actions.
import { beforeAll, expect, test } from 'vitest'
import { build } from '../tools/build.ts'
import { type Blow, storm } from './testing/conversation-storm.ts'

beforeAll(build)

const seeds = (process.env.STORM_SEEDS ?? '3,4').split(',').map(Number)
const steps = Number(process.env.STORM_STEPS ?? 12)
const blows = process.env.STORM_BLOWS?.split(',') as Blow[] | undefined

test.each(seeds)(
  'after storm %i each prompt and each word is there once, here and in the cloud',
  async (seed) => {
    const told: string[] = []
    const faults = await storm({ seed, steps, blows, tell: (step) => told.push(step) })
    if (faults.length) console.error(`Storm ${seed}:\n${told.join('\n')}`)
    expect(faults).toEqual([])
  },
  120_000 + steps * 5000,
)
