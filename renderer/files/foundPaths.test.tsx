/*
 * Renders the hook with fake timers and a fake host, and counts the host calls to check how often
 * a missing path is searched again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { callHost } from '../runtime/bridge.ts'
import { lookForMissingPaths, useFoundPath } from './foundPaths.ts'

vi.mock('../runtime/bridge.ts', () => ({ callHost: vi.fn() }))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('looks for a missing path again when files change, but not too often', async () => {
  const files = new Set<string>()
  vi.mocked(callHost).mockImplementation((async (_name: string, { paths }: { paths: string[] }) => ({
    found: paths.map((path) => (files.has(path) ? { path, type: 'file' } : null)),
  })) as never)
  vi.mocked(callHost).mockClear()
  // A new folder for each run, because a retry of this test would find the cached answers of the first run.
  const shop = { kind: 'posix', path: `/${crypto.randomUUID()}` } as const
  const { result, act } = await renderHook(() => useFoundPath(shop, 'kettle.ts'))
  const pass = (ms: number) =>
    act(async () => {
      await vi.advanceTimersByTimeAsync(ms)
    })
  await pass(100)
  expect(result.current).toBeNull()

  // A change in another folder must not cause a search here.
  await act(() => lookForMissingPaths({ kind: 'posix', path: '/elsewhere' }))
  await pass(100)
  expect(callHost).toHaveBeenCalledTimes(1)
  // These changes span 2 seconds. The first one searches at once, and the other 19 fall into the
  // 10-second rest and only request a later search, so there are two calls in total.
  for (let change = 0; change < 20; change += 1) {
    await act(() => lookForMissingPaths(shop))
    await pass(100)
  }
  expect(callHost).toHaveBeenCalledTimes(2)
  files.add('kettle.ts')
  await act(() => lookForMissingPaths(shop))
  // Lets the rest end, which starts the third search.
  await pass(10_000)
  expect(result.current).toEqual({ path: 'kettle.ts', type: 'file' })
  // A found path isn't searched again, so the count stays at three.
  await pass(60_000)
  expect(callHost).toHaveBeenCalledTimes(3)
})
