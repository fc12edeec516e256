/*
 * Checks how profiles are grouped below their agents and how their labels are shortened there.
 */
import { expect, it } from 'vitest'
import { labelUnderParent, nestAgents } from './nestAgents.ts'

it("nests a profile under its agent, or lists it alone if the agent isn't installed", () => {
  // `codex:work` precedes `codex` and is still nested, so the parent may come later in the list.
  const tree = nestAgents(
    ['codex:work', 'claude:home', 'codex', 'acp-generic:goose'].map((kind) => ({ kind })),
  )
  expect(tree.map(({ agent, children }) => [agent.kind, children.length])).toEqual([
    ['claude:home', 0],
    ['codex', 1],
    ['acp-generic:goose', 0],
  ])
})

// "Codexter" begins with the parent's name, but no separator or bracket follows, so it stays
// whole.
it.each([
  ['Codex (Work)', 'Work'],
  ['Codex · Work (EU)', 'Work (EU)'],
  ['Codexter', 'Codexter'],
  ['Codex', 'Codex'],
])('shortens the label %s under Codex to %s', (label, short) => {
  expect(labelUnderParent(label, 'Codex')).toBe(short)
})
