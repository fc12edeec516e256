import { expect } from 'vitest'

/*
 * Tests that try random orders of events. QUORVANE_WALKS=40000 tries that many orders. To repeat a failed one,
 * set QUORVANE_SEED to the number in its error.
 */
const WALKS = Number(process.env.QUORVANE_WALKS ?? 300)
const FIRST = Number(process.env.QUORVANE_SEED ?? 1)

/** A small generator of random numbers (mulberry32). */
export function randomFrom(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
}

/** Runs many walks, and fails with the shortest example of each kind of fault. */
export async function expectNoFault(walk: (seed: number) => Promise<string | undefined>): Promise<void> {
  const faults: string[] = []
  for (let seed = FIRST; seed < FIRST + WALKS; seed += 1) {
    const found = await walk(seed).catch((error: unknown) => `${String(error)}: QUORVANE_SEED=${seed}`)
    if (found) faults.push(found)
  }
  const kindOf = (found: string) => found.split(':')[0]
  const shortest = [...new Set(faults.map(kindOf))].map((kind) => {
    const all = faults.filter((found) => kindOf(found) === kind)
    return `${all.length} × ${all.toSorted((a, b) => a.length - b.length)[0]}`
  })
  expect(shortest.join('\n')).toBe('')
}
