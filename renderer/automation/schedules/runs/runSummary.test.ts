/*
 * Checks summaryLine against whole reports.
 */
import { expect, it } from 'vitest'
import { summaryLine } from './runSummary.tsx'

// In the first report, “/my shop/ci.log” counts as a link target despite its space because it has
// a slash; “b c” has none, so a[0](b c) stays.
it.each([
  [
    'text, links and tables',
    '## Summary\n\n**All** of `src/*.ts` is [fine](/my shop/ci.log):\n\n- a[0](b c)\n\n| a | b |\n|---|---|',
    'Summary · All of src/*.ts is fine: a[0](b c)',
  ],
  [
    'lists and line breaks',
    '# Brief\n- 2 commits\n- 1 open question\n  about the ovens\n\nAsk *Robin*.\nOr wait.',
    'Brief · 2 commits · 1 open question about the ovens · Ask Robin. Or wait.',
  ],
])(
  'turns a report with %s into one readable line, and removes only real Markdown marks',
  (_name, report, line) => {
    expect(summaryLine(report)).toBe(line)
  },
)
