/*
 * Compares the hash with Node's own as the reference.
 */
import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { sha256Hex } from './sha256.ts'

const digest = (input: string | Uint8Array) => createHash('sha256').update(input).digest('hex')

// Padding adds at least 9 bytes, so 55 bytes still fit in one block of 64 and 56 need two. The
// same step follows at 119 and 120.
it('computes the same hash as Node for every padding length', () => {
  for (let length = 0; length <= 130; length++) {
    const bytes = Uint8Array.from({ length }, (_, index) => (index * 37 + length) % 256)
    expect(sha256Hex(bytes)).toBe(digest(bytes))
  }
})

it('hashes text as UTF-8', () => {
  expect(sha256Hex('größer 😀')).toBe(digest('größer 😀'))
})
