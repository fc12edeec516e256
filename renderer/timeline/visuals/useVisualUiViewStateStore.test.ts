/*
 * Tests the store of the user's changes to visuals together with its saving in `localStorage`.
 * Each test gets fresh storage, and `load` imports the store module anew after
 * `vi.resetModules()`, which stands for a reload or a second window. The tests cover reloading,
 * other windows, the limit on entries, data of other versions, and restoring an input's value.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../../state/testWebStorage.ts'
import { clampNativeVisualInput, type VisualUiViewState } from './visualViewState.ts'

const KEY = 'quorvane-native-visual-ui-v2'

const panel = (threadId: string, fields: Partial<VisualUiViewState> = {}): VisualUiViewState => ({
  hostId: 'desk',
  threadId,
  zoom: 100,
  inputs: [],
  checked: [],
  tabs: [],
  charts: [],
  tables: [],
  ...fields,
})

describe('the saved state of visuals', () => {
  beforeEach(() => {
    // The store reads the storage when its module is evaluated, so the cached module has to go
    // before each test.
    vi.resetModules()
    vi.stubGlobal('localStorage', createTestWebStorage())
  })
  afterEach(() => void vi.unstubAllGlobals())

  async function load() {
    const { useVisualUiViewStateStore, visualViewStateKey } = await import('./useVisualUiViewStateStore.ts')
    const key = (threadId: string, hostId: string | undefined = 'desk') =>
      visualViewStateKey(hostId, threadId, 'item', 0, '{}')
    return {
      key,
      ...useVisualUiViewStateStore.getState(),
      // Reads the state at each call, because a change replaces the map and the spread above holds
      // only the first one.
      entries: () => useVisualUiViewStateStore.getState().entries,
    }
  }

  it('survives a reload, except in threads without a host', async () => {
    const first = await load()
    first.put(first.key('a'), panel('a', { inputs: [['size', 3]], checked: [['0/step-1', true]] }))
    const { hostId: _host, ...homeless } = panel('b')
    // The key is written by hand, because passing undefined to `key` would select its default
    // host.
    first.put(JSON.stringify([2, null, 'b', 'item', 0, '0'.repeat(64)]), homeless)
    vi.resetModules()
    expect([...(await load()).entries().values()]).toEqual([
      panel('a', { inputs: [['size', 3]], checked: [['0/step-1', true]] }),
    ])
  })

  it('includes what another window has saved meanwhile', async () => {
    const window = new EventTarget()
    // Must be in place before `load`, since the module adds its `storage` listener on import.
    vi.stubGlobal('window', window)
    const first = await load()
    vi.resetModules()
    const second = await load()
    second.put(second.key('b'), panel('b'))
    // Browsers send this event only to other windows, so the test dispatches it itself.
    window.dispatchEvent(
      Object.assign(new Event('storage'), { key: KEY, newValue: localStorage.getItem(KEY) }),
    )
    first.put(first.key('a'), panel('a'))
    vi.resetModules()
    expect([...(await load()).entries().values()]).toEqual([panel('b'), panel('a')])
  })

  it('is kept for the newest and the recently used visuals', async () => {
    const { put, touch, key, entries } = await load()
    for (let index = 0; index < 128; index++) put(key(`t${index}`), panel(`t${index}`))
    // Moves `t0` to the end, which leaves `t1` as the oldest of 128 entries and the one that the
    // next `put` pushes out.
    touch(key('t0'))
    put(key('new'), panel('new'))
    expect(entries().size).toBe(128)
    expect(entries().has(key('t0'))).toBe(true)
    expect(entries().has(key('t1'))).toBe(false)
  })

  it("is read from an older version's data, which stays unchanged", async () => {
    const former = JSON.stringify({
      version: 1,
      entries: [
        [
          JSON.stringify([1, 'desk', 'a', 'item', 0, 'f'.repeat(64)]),
          { hostId: 'desk', threadId: 'a', inputs: [['size', 3]], zoom: 125 },
        ],
      ],
    })
    localStorage.setItem('quorvane-native-visual-ui-v1', former)
    const { entries, put, key } = await load()
    expect([...entries().values()]).toEqual([panel('a', { zoom: 125, inputs: [['size', 3]] })])
    put(key('b'), panel('b'))
    expect(localStorage.getItem('quorvane-native-visual-ui-v1')).toBe(former)
    expect(localStorage.getItem(KEY)).toContain('"version":2')
  })

  it('does not overwrite data of a newer version', async () => {
    const newer = JSON.stringify({ version: 3, entries: [] })
    localStorage.setItem(KEY, newer)
    // A document that can't be parsed gives an empty map, and the change below is then kept in
    // memory only.
    const { entries, put, key } = await load()
    put(key('a'), panel('a'))
    expect(entries().size).toBe(1)
    expect(localStorage.getItem(KEY)).toBe(newer)
  })

  // 7 lies between two steps, 12 is above the maximum, and the text '6' is not a number.
  it.each([
    [6, 6],
    [7, 4],
    [12, 4],
    [Number.NaN, 4],
    ['6', 4],
  ])('for an input with the values 0, 2, 4 … 10 and the default 4, restores $0 as $1', (stored, value) => {
    expect(clampNativeVisualInput({ min: 0, max: 10, step: 2, value: 4 }, stored)).toBe(value)
  })
})
