/*
 * Checks which parts of the bottom row keep their size, for rows with and without a terminal.
 */
import { expect, it } from 'vitest'
import { planBottomDock } from './planBottomDock.ts'

// After the name, each case lists the terminal, left tab, right tab and slot filled last, then the
// expected left part, left divider, right divider and right part.
it.each([
  ['keeps the size of a tab beside the terminal', true, 'git', null, null, ['sized', 'left', false, null]],
  ['shows only the right tab beside the terminal', true, 'git', 'files', null, [null, null, true, 'sized']],
  ['keeps the size of a single tab', false, null, 'files', 'right', ['flexible', 'right', false, 'sized']],
  ['stretches the left tab if newer', false, 'git', 'files', 'left', ['flexible', 'right', false, 'sized']],
  ['stretches the right tab if newer', false, 'git', 'files', 'right', ['sized', 'left', false, 'flexible']],
] as const)('the bottom dock %s', (_case, hasTerminal, left, right, last, row) => {
  const plan = planBottomDock({ left, right }, hasTerminal, last)
  expect([plan.left, plan.leftDivider, plan.hasRightDivider, plan.right]).toEqual(row)
})
