/*
 * Checks that profiles are offered only for agents that are both installed and able to get one in
 * the dialog, sorted by the dialog's order.
 */
import { expect, it } from 'vitest'
import { listProfileHarnesses } from './profileSupports.ts'

it('offers profiles only for installed agents that support them', () => {
  const statuses = [
    { kind: 'opencode', installed: false },
    { kind: 'codex', installed: true },
    { kind: 'claude', installed: true },
    { kind: 'claude:work', installed: true },
    { kind: 'qwen', installed: true },
  ]
  expect(listProfileHarnesses(statuses).map(({ driver }) => driver)).toEqual(['claude', 'codex'])
})
