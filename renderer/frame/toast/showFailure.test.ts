/*
 * Follows failure toasts from `showFailure` to the event that withdraws them: the same host call
 * succeeding, the hosts being reached again, or the user switching threads. Each test attaches a
 * fake queue that records what is opened or closed, and the tests with delays step through them
 * with fake timers.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { askAfterRefusal, callHost } from '../../runtime/bridge.ts'
import { hostUnreachableError } from '../../runtime/client/errors.ts'
import { installBrowserClientRuntime } from '../../runtime/clientRuntime.ts'
import { noteHostsReached } from '../../runtime/failureReports.ts'
import { closeSeenFailures, showFailure } from './showFailure.ts'
import { attachToastQueue, toast } from './toast.ts'

afterEach(() => (globalThis.quorvane = undefined))

it('shows the error of a failed host call until the same call succeeds', async () => {
  const shown = new Map<string, unknown>()
  attachToastQueue({
    add({ content }) {
      const key = String(Math.random())
      shown.set(key, content.title)
      return key
    },
    close: (key) => void shown.delete(key),
  })
  let isRefused = true
  const host = {
    async interruptThread({ threadId }: { threadId: string }) {
      if (isRefused) throw new Error(`No way to ${threadId}`)
    },
    async writeProjectFile({ content }: { content: string }) {
      if (content === 'too much') throw new Error('No room')
    },
  }
  globalThis.quorvane = host as never
  installBrowserClientRuntime(host as never)
  const interrupt = (threadId: string) => callHost('interruptThread', { threadId }).catch(showFailure)

  await interrupt('t1')
  // The repeated failure has the same text and no options, so its toast replaces the first one.
  await interrupt('t1')
  await interrupt('t2')
  expect([...shown.values()]).toEqual(['No way to t1', 'No way to t2'])
  // For `t3`, the app asks the user for permission, and the user declines. No error message is needed,
  // because the user knows why the call failed.
  askAfterRefusal(async (_refusal, { args }) => (JSON.stringify(args).includes('t3') ? false : undefined))
  await interrupt('t3')
  // For `t2` the handler returns undefined rather than false, so the failure is shown as usual and
  // replaces the earlier toast with the same text.
  await interrupt('t2')
  expect([...shown.values()]).toEqual(['No way to t1', 'No way to t2'])
  isRefused = false
  await interrupt('t1')
  expect([...shown.values()]).toEqual(['No way to t2'])

  const projectLocation = { kind: 'posix', path: '/bakery' } as const
  const save = (path: string, content: string) =>
    callHost('writeProjectFile', { projectLocation, path, content, baseModifiedAtMs: 1 }).catch(showFailure)
  // The content differs between the two saves of `a.ts`, yet the second one settles the first.
  // Saving `b.ts` doesn't, because its path is another.
  await save('a.ts', 'too much')
  await save('b.ts', 'less')
  expect([...shown.values()]).toEqual(['No way to t2', 'No room'])
  await save('a.ts', 'less')
  expect([...shown.values()]).toEqual(['No way to t2'])
})

it('keeps the error about an unreachable host open until all hosts are back', () => {
  vi.useFakeTimers()
  const close = vi.fn()
  // The title serves as the key, so the assertion on `close` can name the toast by its message.
  attachToastQueue({ add: ({ content }) => content.title as string, close })
  showFailure(hostUnreachableError())
  showFailure(new Error('No room'))
  // This toast says what wasn't done, so it must stay open after the host was reached again.
  showFailure(hostUnreachableError(), { title: "The branch couldn't be made." })
  vi.advanceTimersByTime(60_000)
  expect(close).not.toHaveBeenCalled()
  noteHostsReached()
  // The toast closes between 5 and 10 seconds after the hosts were reached, not at once.
  vi.advanceTimersByTime(5000)
  expect(close).not.toHaveBeenCalled()
  vi.advanceTimersByTime(5000)
  expect(close).toHaveBeenCalledExactlyOnceWith(hostUnreachableError().message)
  vi.useRealTimers()
})

it('after the user has switched threads, closes older errors that need no action', () => {
  vi.useFakeTimers()
  const shown = new Set<string>()
  attachToastQueue({
    add({ content }) {
      shown.add(content.title as string)
      return content.title as string
    },
    close: (title) => shown.delete(title),
  })
  showFailure(new Error('No microphone'))
  showFailure(new Error('Hook failed'), { actionProps: { children: 'Copy details', isCopy: true } })
  showFailure(new Error('Push failed'), { actionProps: { children: 'Try again' } })
  showFailure(Object.assign(new Error('In the stash'), { code: 'stash_preserved' }))
  toast.danger('Nothing can be stored')
  // Makes the earlier failures older than the 3 seconds that `closeSeenFailures` requires, while
  // the next one is 0 ms old and stays.
  vi.advanceTimersByTime(5000)
  showFailure(new Error('No such thread'))
  closeSeenFailures()
  expect(shown).toContain('No microphone')
  // Passes the delay of 8 seconds. `Hook failed` goes too, since a copy button isn't an answer.
  // What is left offers another action, has the code `stash_preserved`, didn't go through
  // `showFailure`, or is too recent.
  vi.advanceTimersByTime(10_000)
  expect([...shown]).toEqual(['Push failed', 'In the stash', 'Nothing can be stored', 'No such thread'])
  vi.useRealTimers()
})
