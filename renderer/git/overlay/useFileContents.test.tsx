/*
 * Checks that reads still waiting for their turn are dropped when their file leaves the view. The
 * mocked host never answers by itself, so the test decides when a running read ends and frees its
 * turn.
 */
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { testChange } from '../testStatus.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import { useFileContents } from './useFileContents.ts'

/**
 * Keeps the reject function of each read that has really started. A `Map` keeps insertion order,
 * so its keys also show the order of the starts.
 */
const asked = vi.hoisted(() => new Map<string, (error: Error) => void>())
vi.mock('../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  callHost: (_procedure: string, { filePath }: { filePath: string }) =>
    new Promise((_answer, fail) => asked.set(filePath, fail)),
}))

it("doesn't load files that the user scrolled past before their turn", async () => {
  const target = { projectLocation: { kind: 'posix', path: '/code' } } as ReviewTarget
  const show = async (path: string) => {
    const { result, unmount } = await renderHook(() =>
      useFileContents(target, testChange(path), { isShown: true, readsAhead: false }),
    )
    void result.current()
    return unmount
  }
  const passed = []
  for (let number = 0; number < 40; number += 1) passed.push(await show(`passed-${number}`))
  const begun = [...asked]
  expect(begun.length).toBeLessThan(10)
  for (const leave of passed) await leave()
  await show('here')
  // Unmounting drops only queued reads. Those already started still occupy all turns, so this file
  // has to wait.
  expect(asked.has('here')).toBe(false)
  for (const [, fail] of begun) fail(new Error('Gone'))
  // With six turns, 34 of the 40 passed files were queued ahead of this one, yet none of them may
  // start.
  await expect.poll(() => [...asked.keys()].slice(begun.length)).toEqual(['here'])
})
