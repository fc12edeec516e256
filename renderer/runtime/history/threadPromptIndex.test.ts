/*
 * Exercises the cache of prompt lists: sharing loads, refreshing stale lists, dropping late
 * answers and evicting old entries. Loads go through `load` and reads through `cached`, both for
 * the same owner. The cache outlives a test, so each test's threads are forgotten afterwards.
 */
import { afterEach, expect, it, vi } from 'vitest'
import {
  forgetThreadPromptIndex,
  getCachedThreadPromptIndex,
  isThreadPromptIndexStale,
  loadThreadPromptIndex,
  markThreadPromptIndexStale,
} from './threadPromptIndex.ts'

const always = () => true
const load = (threadId: string, answer: unknown, isCurrent = always) =>
  loadThreadPromptIndex(threadId, 'mac', async () => answer, isCurrent)
const cached = (threadId: string) => getCachedThreadPromptIndex(threadId, 'mac')

afterEach(() => {
  for (let index = 0; index <= 40; index++) forgetThreadPromptIndex(`t${index}`)
})

it('shares one load between callers, and loads again only when the index is stale', async () => {
  const read = vi.fn(async () => ['first'])
  const loads = [1, 2].map(() => loadThreadPromptIndex('t1', 'mac', read, always))
  // Both callers get the same promise. The third call finds a fresh entry, so `read` still ran
  // only once.
  expect(await Promise.all(loads)).toEqual([['first'], ['first']])
  await loadThreadPromptIndex('t1', 'mac', read, always)
  expect(read).toHaveBeenCalledTimes(1)

  markThreadPromptIndexStale('t1')
  expect([cached('t1'), isThreadPromptIndexStale('t1', 'mac')]).toEqual([['first'], true])
  expect(await load('t1', ['second'])).toEqual(['second'])
  expect(isThreadPromptIndexStale('t1', 'mac')).toBe(false)
})

it('keeps the old index if loading the new one fails', async () => {
  await load('t1', ['first'])
  markThreadPromptIndexStale('t1')
  const failing = loadThreadPromptIndex('t1', 'mac', () => Promise.reject(new Error('offline')), always)
  // A failed load resolves with null instead of rejecting, and the entry stays stale so that the
  // next caller tries again.
  expect(await failing).toBeNull()
  expect([cached('t1'), isThreadPromptIndexStale('t1', 'mac')]).toEqual([['first'], true])
})

it.each([
  ['the thread was forgotten', () => forgetThreadPromptIndex('t1'), always],
  [
    'another host has taken over the thread',
    () => void loadThreadPromptIndex('t1', 'pc', async () => 1, always),
    always,
  ],
  ['the result is no longer needed', () => undefined, () => false],
])('ignores the answer if %s meanwhile', async (_case, meanwhile, isCurrent) => {
  // In the first two cases the entry is no longer the one that started the load. In the third it
  // still is, but `isCurrent` returns false, which deletes it.
  const pending = load('t1', ['late'], isCurrent)
  meanwhile()
  expect(await pending).toBeNull()
  expect(cached('t1')).toBeUndefined()
})

it('keeps the most recently used indexes', async () => {
  for (let index = 1; index <= 32; index++) await load(`t${index}`, [index])
  // Reading counts as use. It moves `t1` behind `t2`, so the 33rd entry pushes out `t2`.
  cached('t1')
  await load('t33', [33])
  expect([cached('t1'), cached('t2'), cached('t33')]).toEqual([[1], undefined, [33]])
})
