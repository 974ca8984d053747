import { expect, test, vi } from 'vitest'
import {
  createRendererPerformanceDiagnostics,
  recordRendererPerfCounter,
  setRendererPerfGauge,
} from './performance.ts'

test('counters are flushed once and start again, gauges stay and cause no record of their own', () => {
  vi.useFakeTimers()
  const records: { reason: string; counters: object; gauges: object }[] = []
  const diagnostics = createRendererPerformanceDiagnostics((_level, _scope, _event, details) =>
    records.push(details as never),
  )
  setRendererPerfGauge('open', true)
  setRendererPerfGauge('width', 300)
  setRendererPerfGauge('width')
  vi.advanceTimersByTime(15_000)
  expect(records).toEqual([])
  recordRendererPerfCounter('a')
  recordRendererPerfCounter('a', 2)
  for (const amount of [0, -1, Number.NaN]) recordRendererPerfCounter('a', amount)
  vi.advanceTimersByTime(30_000)
  diagnostics.stop()
  diagnostics.stop()
  expect(records).toMatchObject([
    { reason: 'interval', counters: { a: 3 }, gauges: { open: true } },
    { reason: 'stop', counters: {}, gauges: { open: true } },
  ])
  vi.useRealTimers()
})
