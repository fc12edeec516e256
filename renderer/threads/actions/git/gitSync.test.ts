/*
 * Merges twice through a fake host, refusing the first time and succeeding the second, and checks
 * that the first failure's message is gone afterwards. A map stands in for the toasts on screen.
 */
import { afterEach, expect, it } from 'vitest'
import { attachToastQueue } from '../../../frame/toast/toast.ts'
import { installBrowserClientRuntime } from '../../../runtime/clientRuntime.ts'
import { showMergeFailure } from './gitErrors.ts'
import { mergeWorktreeToSource } from './gitSync.ts'

afterEach(() => (globalThis.quorvane = undefined))

it('takes back what was in the way of a merge when it is tried again', async () => {
  const shown = new Map<string, unknown>()
  attachToastQueue({
    add({ content }) {
      shown.set('failure', content.title)
      // Closing has to pass this same key, or the entry stays in the map.
      return 'failure'
    },
    close: (key) => void shown.delete(key),
  })
  const projectLocation = { kind: 'posix', path: '/code/tides' } as const
  let isInTheWay = true
  const host = {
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
    // Does nothing after a successful merge, so the old message must be withdrawn by
    // mergeWorktreeToSource itself.
    if (!result.merged) showMergeFailure(result)
  }

  await merge()
  expect([...shown.values()]).toEqual(['Uncommitted changes are in the way'])
  isInTheWay = false
  await merge()
  expect(shown.size).toBe(0)
})
