import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { migrations } from './migrations.ts'
import { openStore } from './openStore.ts'

function openIn(prepare: (file: string) => void = () => undefined) {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-store-'))
  prepare(join(folder, 'data'))
  const store = openStore(join(folder, 'data'))
  onTestFinished(() => {
    store.close()
    rmSync(folder, { recursive: true })
  })
  return { folder, store }
}

it.each([
  ['a new file', undefined],
  ['a file that others could read', (file: string) => writeFileSync(file, '', { mode: 0o644 })],
])('keeps %s and its log private', (_name, prepare) => {
  const { folder } = openIn(prepare)
  expect(readdirSync(folder).map((name) => statSync(join(folder, name)).mode & 0o777)).toEqual([0o600, 0o600])
})

it('gives the room of what was deleted back to the disk at the next start', () => {
  const { folder } = openIn((file) => {
    const earlier = openStore(file)
    earlier.prepare('CREATE TABLE threads_of_years AS SELECT zeroblob(40000000)').run()
    earlier.prepare('DROP TABLE threads_of_years').run()
    earlier.close()
    expect(statSync(file).size).toBeGreaterThan(40_000_000)
  })
  expect(statSync(join(folder, 'data')).size).toBeLessThan(1_000_000)
})

it('waits for the disk except in a quick transaction, also after one that failed', () => {
  const { store } = openIn()
  const isSynced = () =>
    store.prepare('SELECT * FROM pragma_synchronous').get<{ synchronous: number }>()!.synchronous === 2
  expect(store.transaction(isSynced)).toBe(true)
  expect(store.quickTransaction(isSynced)).toBe(false)
  expect(() => store.quickTransaction(() => JSON.parse(''))).toThrow()
  expect(store.transaction(() => store.quickTransaction(isSynced))).toBe(true)
})

it('tells of a full disk when an update finds no room, and nothing against the file', () => {
  const steps = migrations as string[]
  steps.push('CREATE TABLE big (data); PRAGMA max_page_count = 1; INSERT INTO big VALUES (zeroblob(1000000))')
  onTestFinished(() => void steps.pop())
  expect(() => openStore(':memory:')).toThrow('The disk is full. Free some space, then start again.')
})
