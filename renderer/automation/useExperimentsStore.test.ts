/*
 * Checks that actions without an effect leave the store's state object as it is, and that the
 * lookup by worktree follows a changed project id.
 */
import { expect, it } from 'vitest'
import { findExperimentByWorktree, useExperimentsStore } from '../state/app/useExperimentsStore.ts'

it("finds experiments by worktree, and doesn't notify subscribers if nothing has changed", () => {
  const candidate = { threadId: 't', worktreePath: '/w', worktreeState: 'owned' }
  const store = useExperimentsStore.getState
  const experiment = { id: 'e', projectId: 'p', status: 'running', candidates: [candidate] } as never
  store().addExperiment(experiment)
  // Compared by identity below, since a new state object would notify subscribers even if its
  // content were equal.
  const before = store()
  store().removeExperiment('unknown')
  store().remapProjectIds(new Map([['other', 'q']]))
  store().reconcileExperiments(new Set(['p']))
  expect(store()).toBe(before)

  store().remapProjectIds(new Map([['p', 'q']]))
  expect(findExperimentByWorktree('q', '/w')?.id).toBe('e')
  store().upsertExperiment({
    ...store().experiments.e!,
    candidates: [{ ...candidate, worktreeState: 'removed' } as never],
  })
  // The experiment still exists, but a candidate with a removed worktree no longer matches.
  expect(findExperimentByWorktree('q', '/w')).toBeUndefined()
  // Without known projects, no experiment is kept.
  store().reconcileExperiments(new Set())
  expect(store().experiments).toEqual({})
})
