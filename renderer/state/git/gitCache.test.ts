/*
 * Tests the git cache against a fake localStorage backed by a map, with the clock fixed at `NOW`.
 * The cache keeps its entries in module variables, so modules are reset before each test and
 * imported only after the test has filled the storage. Tests load the cache before writing or
 * reclaiming, because both work from the entries held in memory.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../testWebStorage.ts'

const PREFIX = 'quorvane-git-cache-v3:'
const NOW = Date.parse('2026-03-01T12:00:00Z')
const DAY = 86_400_000
const info = (commitsAhead: number) => ({ sourceBranch: 'main', commitsAhead, sourceAhead: 0 })
const empty = {
  statuses: {},
  worktrees: {},
  branches: {},
  ghAvailable: {},
  worktreeStatuses: {},
  prData: {},
  worktreeSourceInfo: {},
}

let stored: Map<string, string>
let room: number
let leavePage: () => void

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  vi.resetModules()
  stored = new Map()
  room = Infinity
  // Writing fails once the map holds `room` entries, which imitates full storage.
  const storage = createTestWebStorage(stored, () => {
    if (stored.size >= room) throw new Error('full')
  })
  vi.stubGlobal('localStorage', storage)
  vi.stubGlobal('window', {
    // Keeps the last registered listener, whatever its event, so that a test can imitate closing
    // the page by calling it.
    addEventListener: (_type: string, listener: () => void) => (leavePage = listener),
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const openCache = async () => ({
  ...(await import('./gitCache.ts')),
  ...(await import('./scheduleGitCacheWrite.ts')),
})
/**
 * Entries are a day old and valid for the current version by default; `fields` can replace the
 * version or time.
 */
const put = (key: string, value: unknown, fields = {}) =>
  stored.set(`${PREFIX}${key}`, JSON.stringify({ v: 3, ts: NOW - DAY, value, ...fields }))

it('reads valid entries, removes broken ones and keeps those of a newer client', async () => {
  // This key contains a colon itself, so only the first colon after the prefix may separate the
  // field from the key.
  put('worktreeSourceInfo:C:/w', info(1))
  put('ghAvailable:p1', 'yes')
  put('ghAvailable:p2', true, { v: 4 })
  put('later:p1', true)
  const { loadGitCache, writeGitCache } = await openCache()
  expect(loadGitCache()).toEqual({ worktreeSourceInfo: { 'C:/w': info(1) } })
  writeGitCache({ ...empty, ghAvailable: { p2: false } })
  // The worktree entry is gone because the new state lacks it. Nothing else could be written, so
  // the time of the write goes into `updated`.
  expect([...stored.keys()].map((key) => key.slice(PREFIX.length))).toEqual([
    'ghAvailable:p2',
    'later:p1',
    'updated',
  ])
  expect(stored.get(`${PREFIX}ghAvailable:p2`)).toContain('"v":4')
})

it('drops a cache that is a week old', async () => {
  put('ghAvailable:p1', true, { ts: NOW - 8 * DAY })
  expect((await openCache()).loadGitCache()).toEqual({})
  expect(stored.size).toBe(0)
})

const LEGACY = 'quorvane-git-cache-v2'
// With room for one entry, the first write succeeds and the second fails. The first is then
// removed again to make room for the old text, yet the values are still returned from memory. The
// invalid `p3` is dropped in both cases.
it.each([
  ['is split into entries', Infinity, [`${PREFIX}ghAvailable:p1`, `${PREFIX}ghAvailable:p2`]],
  ['stays in one entry if storage is full', 1, [LEGACY]],
])('the former git cache %s', async (_name, freeEntries, keys) => {
  stored.set(LEGACY, JSON.stringify({ v: 2, ts: NOW - DAY, ghAvailable: { p1: true, p2: false, p3: 'x' } }))
  room = freeEntries
  expect((await openCache()).loadGitCache()).toEqual({ ghAvailable: { p1: true, p2: false } })
  expect([...stored.keys()]).toEqual(keys)
})

it('writes changes once they pause, or after eight seconds at the latest', async () => {
  const { loadGitCache, scheduleGitCacheWrite } = await openCache()
  loadGitCache()
  const writtenAt: number[] = []
  // A change every 500 ms never leaves a pause, so only the upper limit triggers writes. The first
  // period runs from 0 to 8000, and the next starts with the change made at 8000.
  for (let ms = 0; ms < 20_000; ms += 500) {
    scheduleGitCacheWrite({ ...empty, worktreeSourceInfo: { '/w': info(ms) } })
    const before = stored.get(`${PREFIX}worktreeSourceInfo:/w`)
    vi.advanceTimersByTime(500)
    if (stored.get(`${PREFIX}worktreeSourceInfo:/w`) !== before) writtenAt.push(ms + 500)
  }
  expect(writtenAt).toEqual([8000, 16_000])
})

it('writes pending changes immediately when the page is closed', async () => {
  const { loadGitCache, scheduleGitCacheWrite } = await openCache()
  loadGitCache()
  scheduleGitCacheWrite({ ...empty, ghAvailable: { p1: true } })
  leavePage()
  expect(stored.has(`${PREFIX}ghAvailable:p1`)).toBe(true)
})

it('deletes its oldest entries when other data needs the storage space', async () => {
  put('ghAvailable:old', true, { ts: NOW - 2 * DAY })
  put('ghAvailable:new', true)
  const { loadGitCache } = await openCache()
  loadGitCache()
  const { reclaimStorageSpace } = await import('../../contracts/settings/storedValues.ts')
  // Removing the older entry already frees more than 10 bytes, so the newer one stays.
  expect(reclaimStorageSpace(10)).toBeGreaterThan(10)
  expect([...stored.keys()]).toEqual([`${PREFIX}ghAvailable:new`])
})
