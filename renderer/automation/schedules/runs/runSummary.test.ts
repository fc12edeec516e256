import { expect, it } from 'vitest'
import { summaryLine } from './runSummary.tsx'

it('takes the marks of a report away, and nothing that only looks like one', () => {
  const report =
    '## Summary\n\n**All** of `src/*.ts` is [fine](https://ci.test/1):\n\n- a[0](b c)\n\n| a | b |\n|---|---|'
  expect(summaryLine(report).replace(/\s+/g, ' ').trim()).toBe('Summary All of src/*.ts is fine: a[0](b c)')
})
