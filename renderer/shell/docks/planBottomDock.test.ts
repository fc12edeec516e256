import { expect, it } from 'vitest'
import { planBottomDock } from './planBottomDock.ts'

it.each([
  [true, 'git', null, null, ['sized', 'left', false, null]],
  [true, 'git', 'files', null, [null, null, true, 'sized']],
  [false, null, 'files', 'right', ['flexible', 'right', false, 'sized']],
  [false, 'git', 'files', 'left', ['flexible', 'right', false, 'sized']],
  [false, 'git', 'files', 'right', ['sized', 'left', false, 'flexible']],
] as const)(
  'the bottom dock (terminal: %s, left tab: %s, right tab: %s, last filled: %s) has the sizes and dividers %j',
  (hasTerminal, left, right, last, row) => {
    const plan = planBottomDock({ left, right }, hasTerminal, last)
    expect([plan.left, plan.leftDivider, plan.hasRightDivider, plan.right]).toEqual(row)
  },
)
