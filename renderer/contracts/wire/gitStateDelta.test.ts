import { expect, it } from 'vitest'
import {
  applyGitStateDelta,
  EMPTY_GIT_STATE_SNAPSHOT,
  GitStateDeltaSchema,
  type GitStateSnapshot,
} from './gitStateDelta.ts'

const project = (projectId: string, ghAvailable: boolean) => ({ ref: { projectId }, ghAvailable })
const held: GitStateSnapshot = {
  ...EMPTY_GIT_STATE_SNAPSHOT,
  revision: 5,
  projects: { a: project('a', false), b: project('b', false) },
  pullRequestKeyByBranch: { main: 'pr1', old: 'pr2' },
}

it("applies removals before additions, and doesn't change the previous snapshot", () => {
  const before = structuredClone(held)
  const delta = GitStateDeltaSchema.parse({
    revision: 6,
    removeProjects: ['a', 'b'],
    projects: { a: project('a', true) },
    pullRequestKeyByBranch: { old: null, next: 'pr3' },
  })
  expect(applyGitStateDelta(held, delta)).toEqual({
    ...held,
    revision: 6,
    projects: { a: project('a', true) },
    pullRequestKeyByBranch: { main: 'pr1', next: 'pr3' },
  })
  expect(held).toEqual(before)
})

it('ignores a delta that was already applied', () => {
  const delta = GitStateDeltaSchema.parse({ revision: 5, removeProjects: ['a'] })
  expect(applyGitStateDelta(held, delta)).toBe(held)
  expect(
    applyGitStateDelta(EMPTY_GIT_STATE_SNAPSHOT, GitStateDeltaSchema.parse({ revision: 0 })).revision,
  ).toBe(0)
})
