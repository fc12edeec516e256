import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  readStoredFlag,
  readStoredJson,
  readStoredNumber,
  readStoredText,
  registerStorageSpaceReclaimer,
  writeStoredFlag,
  writeStoredNumber,
  writeStoredText,
} from './storedValues.ts'

const ROOM = 20
let texts: Map<string, string>

beforeEach(() => {
  texts = new Map()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem(key: string, text: string) {
      const taken = [...texts].reduce((sum, [other, value]) => (other === key ? sum : sum + value.length), 0)
      if (taken + text.length > ROOM) throw new DOMException('Full', 'QuotaExceededError')
      texts.set(key, text)
    },
  })
})
afterEach(() => void vi.unstubAllGlobals())

it('reads stored values, and uses the fallback for invalid ones', () => {
  writeStoredFlag('flag', false)
  writeStoredNumber('width', 12.5)
  expect([readStoredFlag('flag', true), readStoredNumber('width', 1)]).toEqual([false, 12.5])
  writeStoredText('width', 'wide')
  writeStoredText('flag', '')
  expect([readStoredFlag('flag', true), readStoredNumber('width', 1), readStoredNumber('flag', 2)]).toEqual([
    true,
    1,
    2,
  ])
  expect([readStoredJson('width'), readStoredJson('none')]).toEqual([undefined, undefined])
})

it('clears caches if storage is full, and skips the write if there are no caches', () => {
  writeStoredText('cache', 'x'.repeat(ROOM))
  writeStoredText('value', 'important')
  expect(readStoredText('value')).toBeNull()

  const stop = registerStorageSpaceReclaimer((bytes) => (texts.delete('cache') ? bytes : 0))
  writeStoredText('value', 'important')
  stop()
  expect(readStoredText('value')).toBe('important')
})

it("doesn't fail if the browser blocks storage", () => {
  vi.stubGlobal('localStorage', undefined)
  writeStoredText('value', 'x')
  expect(readStoredText('value')).toBeNull()
})
