import { afterEach, expect, it, vi } from 'vitest'
import { askAfterRefusal, callHost } from '../../runtime/bridge.ts'
import { hostUnreachableError } from '../../runtime/client/errors.ts'
import { installBrowserClientRuntime } from '../../runtime/clientRuntime.ts'
import { noteHostsReached } from '../../runtime/failureReports.ts'
import { showFailure } from './showFailure.ts'
import { attachToastQueue } from './toast.ts'

afterEach(() => (globalThis.quorvane = undefined))

it('tells of a failed call until the same call works', async () => {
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
  await interrupt('t1')
  await interrupt('t2')
  expect([...shown.values()]).toEqual(['No way to t1', 'No way to t2'])
  // Asked whether the host may go on, the user said no, and needs no telling.
  askAfterRefusal(async (_refusal, { args }) => (JSON.stringify(args).includes('t3') ? false : undefined))
  await interrupt('t3')
  await interrupt('t2')
  expect([...shown.values()]).toEqual(['No way to t1', 'No way to t2'])
  isRefused = false
  await interrupt('t1')
  expect([...shown.values()]).toEqual(['No way to t2'])

  const projectLocation = { kind: 'posix', path: '/bakery' } as const
  const save = (path: string, content: string) =>
    callHost('writeProjectFile', { projectLocation, path, content, baseModifiedAtMs: 1 }).catch(showFailure)
  await save('a.ts', 'too much')
  await save('b.ts', 'less')
  expect([...shown.values()]).toEqual(['No way to t2', 'No room'])
  await save('a.ts', 'less')
  expect([...shown.values()]).toEqual(['No way to t2'])
})

it('says that a host is out of reach until all are back, and long enough to be read', () => {
  vi.useFakeTimers()
  const close = vi.fn()
  attachToastQueue({ add: ({ content }) => content.title as string, close })
  showFailure(hostUnreachableError())
  showFailure(new Error('No room'))
  // What wasn't done stays to be read.
  showFailure(hostUnreachableError(), { title: "The branch couldn't be made." })
  vi.advanceTimersByTime(60_000)
  expect(close).not.toHaveBeenCalled()
  noteHostsReached()
  vi.advanceTimersByTime(5000)
  expect(close).not.toHaveBeenCalled()
  vi.advanceTimersByTime(5000)
  expect(close).toHaveBeenCalledExactlyOnceWith(hostUnreachableError().message)
  vi.useRealTimers()
})
