/*
 * Runs git actions against a fake host and checks which error toasts remain open. The toast queue
 * is replaced by a map from key to title, so an error counts as closed once its key is deleted.
 * The first test covers errors that later actions settle by location, the second the single toast
 * of a failed merge.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { attachToastQueue } from '../frame/toast/toast.ts'
import { installBrowserClientRuntime } from '../runtime/clientRuntime.ts'
import { callHost } from '../runtime/bridge.ts'
import { showGitError, showMergeFailure } from './gitErrors.ts'
import { mergeWorktreeToSource, runGitSyncCommand } from './gitSync.ts'

const shown = new Map<string, unknown>()
/**
 * Not reset between tests, so a key that a module still remembers from an earlier test can't close
 * a newer toast.
 */
let count = 0
beforeEach(() => {
  shown.clear()
  attachToastQueue({
    add({ content }) {
      const key = `failure-${(count += 1)}`
      shown.set(key, content.title)
      return key
    },
    close: (key) => void shown.delete(key),
  })
})
// The host is global, so it is removed before the next test installs its own.
afterEach(() => (globalThis.quorvane = undefined))

it('closes the error of a Git action once a later action has made it obsolete', async () => {
  const fail = (message: string) => async () => Promise.reject(new Error(message))
  const host = {
    gitPush: fail('Rejected'),
    gitSync: fail('Conflicts'),
    gitCommit: async () => ({}),
    gitSwitchBranch: async () => ({}),
  }
  globalThis.quorvane = host as never
  installBrowserClientRuntime(host as never)
  const projectLocation = { kind: 'posix', path: '/code/tides' } as const
  const elsewhere = { kind: 'posix', path: '/code/bakery' } as const
  // The same failure in two locations gives two toasts, which shows below that an action settles
  // errors of its own location only.
  await runGitSyncCommand({ command: 'push', projectLocation: elsewhere }).catch(showGitError)
  await runGitSyncCommand({ command: 'push', projectLocation }).catch(showGitError)
  expect([...shown.values()]).toEqual(['Rejected', 'Rejected'])
  await runGitSyncCommand({ command: 'sync', projectLocation }).catch(showGitError)
  // The sync fails too, yet it replaces the push error of its location. The remaining `Rejected`
  // belongs to `elsewhere`.
  expect([...shown.values()]).toEqual(['Rejected', 'Conflicts'])
  await callHost('gitCommit', { projectLocation, message: 'Merge', addAll: false })
  expect([...shown.values()]).toEqual(['Rejected'])
  // Switching to another branch must also close the error of the rejected push.
  await callHost('gitSwitchBranch', { projectLocation: elsewhere, branch: 'main', createNew: false })
  expect(shown.size).toBe(0)
})

it('closes the error of a refused merge when the merge is tried again', async () => {
  const projectLocation = { kind: 'posix', path: '/code/tides' } as const
  let isInTheWay = true
  const host = {
    // A refused merge resolves with `merged: false` instead of rejecting, so `merge` has to show
    // the failure itself.
    gitMergeToSource: async () =>
      isInTheWay ? { merged: false, error: 'Uncommitted changes are in the way' } : { merged: true },
  }
  globalThis.quorvane = host as never
  installBrowserClientRuntime(host as never)
  const merge = async () => {
    const result = await mergeWorktreeToSource({
      projectLocation,
      worktreeLocation: projectLocation,
      worktreeBranch: 'tides',
      sourceBranch: 'main',
    })
    if (!result.merged) showMergeFailure(result)
  }

  await merge()
  expect([...shown.values()]).toEqual(['Uncommitted changes are in the way'])
  isInTheWay = false
  await merge()
  // The second merge succeeds and shows nothing, so the old toast can only have been closed by
  // `mergeWorktreeToSource`.
  expect(shown.size).toBe(0)
})
