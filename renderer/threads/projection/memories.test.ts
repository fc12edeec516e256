/*
 * Checks two per-thread caches by what they return after a write: one for the images of a thread,
 * one for measured row heights. Both keep their entries between calls and the tests reuse the
 * thread `t`, so the first image test ends by forgetting its entry and the refused projections
 * after it start from a miss.
 */
import { describe, expect, it } from 'vitest'
import {
  forgetImageProjection,
  readImageProjectionCache,
  writeImageProjectionCache,
  type ImageProjection,
  type ProjectionStamp,
} from './imageProjectionCache.ts'
import { readRowMeasurements, writeRowMeasurements } from './rowMeasurements.ts'

const image = (src = 'data:image/png;base64,AA') => ({
  src,
  mime: 'image/png',
  extension: 'png',
  fileName: 'a.png',
  alt: 'A',
})
/**
 * The path in `readyRemotePaths` is a list element too: with 2048 images a projection has 2049,
 * one more than `MAX_ELEMENTS` in plainCopy.ts lets one copy hold.
 */
const projection = (...images: object[]): ImageProjection => ({
  images: images as ImageProjection['images'],
  pendingRemoteRefs: [],
  readyRemoteRefs: [],
  pendingRemotePaths: [],
  readyRemotePaths: ['/a.png'],
})
const authority = {}
const stamp: ProjectionStamp = {
  structuralVersion: 1,
  remoteRevision: 'r',
  locale: 'en',
  imageAuthority: authority,
}
const [ids, items] = [['a'], {}]

describe('the images of a thread', () => {
  it('are remembered for exactly what they were made from', () => {
    const mine = projection(image())
    const kept = writeImageProjectionCache('t', ids, items, 'root', stamp, mine)
    expect(kept).toEqual(mine)
    expect(Object.isFrozen(kept.images[0])).toBe(true)
    const read = (changed: Partial<ProjectionStamp>, itemIds = ids, root = 'root') =>
      readImageProjectionCache('t', itemIds, items, root, { ...stamp, ...changed })
    expect(read({})).toBe(kept)
    const others = [read({ structuralVersion: 2 }), read({ locale: 'de' }), read({ remoteRevision: 's' })]
    // The new `['a']` has the same content as `ids` and still misses, so a caller must pass the
    // very same array to get a hit.
    expect([...others, read({ imageAuthority: null }), read({}, ['a']), read({}, ids, 'x')]).toEqual(
      Array(6).fill(null),
    )
    forgetImageProjection('t')
    expect(read({})).toBe(null)
  })

  it.each([
    ['too many', projection(...Array.from({ length: 2048 }, () => image()))],
    [
      'no plain data',
      projection(Object.defineProperty(image(), 'width', { get: () => 1, enumerable: true })),
    ],
    ['of an unknown form', projection({ ...image(), extra: 1 })],
  ])('are handed back as they are when they are %s', (_name, mine) => {
    expect(writeImageProjectionCache('t', ids, items, 'root', stamp, mine)).toBe(mine)
    expect(readImageProjectionCache('t', ids, items, 'root', stamp)).toBe(null)
  })

  it('are not copied when they are very large', () => {
    // At two bytes per character this text counts as 18,000,016 bytes, above the 16,777,216 of
    // `MAX_COPY_BYTES`. Such a projection is still remembered, but as the caller's own unfrozen
    // object.
    const mine = projection(image('x'.repeat(9_000_000)))
    expect(writeImageProjectionCache('t', ids, items, 'root', stamp, mine)).toBe(mine)
    expect(readImageProjectionCache('t', ids, items, 'root', stamp)).toBe(mine)
    expect(Object.isFrozen(mine.images)).toBe(false)
  })
})

it('remembers the heights of rows for one layout, the latest threads first', () => {
  const rows = (count: number) =>
    Array.from({ length: count }, (_, index) => ({ key: `${index}`, index, size: 20 }))
  writeRowMeasurements('t', 'wide', rows(1024))
  expect(readRowMeasurements('t', 'wide')).toHaveLength(1024)
  expect(readRowMeasurements('t', 'narrow')).toEqual([])
  // One row more than the 1024 above isn't stored, and the heights remembered before must go as
  // well.
  writeRowMeasurements('t', 'wide', rows(1025))
  expect(readRowMeasurements('t', 'wide')).toEqual([])
  // After 17 threads with 1000 rows each, the one written first has been dropped.
  for (let thread = 0; thread < 17; thread++) writeRowMeasurements(`t${thread}`, 'wide', rows(1000))
  expect(readRowMeasurements('t0', 'wide')).toEqual([])
  expect(readRowMeasurements('t16', 'wide')).toHaveLength(1000)
})
