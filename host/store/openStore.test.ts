import {
  copyFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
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

function openOnce(file: string, sql: string): Record<string, unknown> {
  const store = openStore(file)
  try {
    return store.prepare(sql).get<Record<string, unknown>>()!
  } finally {
    store.close()
  }
}

it.each([
  ['is new', undefined],
  ['was readable by others', (file: string) => writeFileSync(file, '', { mode: 0o644 })],
])('makes the database file and its log private if the file %s', (_name, prepare) => {
  const { folder } = openIn(prepare)
  expect(readdirSync(folder).map((name) => statSync(join(folder, name)).mode & 0o777)).toEqual([0o600, 0o600])
})

it('returns the space of deleted data to the disk at the next start', () => {
  const { folder } = openIn((file) => {
    const earlier = openStore(file)
    earlier.prepare('CREATE TABLE threads_of_years AS SELECT zeroblob(40000000)').run()
    earlier.prepare('DROP TABLE threads_of_years').run()
    earlier.close()
    expect(statSync(file).size).toBeGreaterThan(40_000_000)
  })
  expect(statSync(join(folder, 'data')).size).toBeLessThan(1_000_000)
})

it('opens a restored backup beside the log of a newer database, and reports where it moved that log', () => {
  const foreignLogs: string[] = []
  const { folder } = openIn((file) => {
    openStore(file).close()
    copyFileSync(file, `${file}.backup`)
    const earlier = openStore(file)
    earlier.prepare('CREATE TABLE notes AS SELECT zeroblob(9000) AS text').run()
    copyFileSync(`${file}-wal`, `${file}.log`)
    earlier.close()
    copyFileSync(`${file}.backup`, file)
    copyFileSync(`${file}.log`, `${file}-wal`)
    openStore(file, { onForeignLog: (path) => foreignLogs.push(path) }).close()
    const { notes } = openOnce(file, "SELECT count(*) AS notes FROM sqlite_schema WHERE name = 'notes'")
    expect(notes).toBe(0)
  })
  expect(foreignLogs).toEqual([expect.stringContaining(join(folder, 'data-wal-'))])
  expect(statSync(foreignLogs[0]!).size).toBeGreaterThan(9000)
})

it('reports a damaged database only once, however often reading fails', () => {
  let told = 0
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-store-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'data')
  const earlier = openStore(file)
  earlier.prepare('CREATE TABLE pages AS SELECT randomblob(60000) AS text').run()
  earlier.close()
  const bytes = readFileSync(file)
  writeFileSync(file, bytes.fill(7, bytes.length - 40_000))
  const store = openStore(file, { onDamage: () => (told += 1) })
  onTestFinished(() => store.close())
  const read = () => store.prepare('SELECT text FROM pages').all()
  for (let time = 0; time < 2; time += 1) expect(read).toThrow('malformed')
  expect(told).toBe(1)
})

it('a transaction waits until the disk has saved it, unless it was started as a quick transaction', () => {
  const { store } = openIn()
  const isSynced = () =>
    store.prepare('SELECT * FROM pragma_synchronous').get<{ synchronous: number }>()!.synchronous === 2
  expect(store.transaction(isSynced)).toBe(true)
  expect(store.quickTransaction(isSynced)).toBe(false)
  expect(() => store.quickTransaction(() => JSON.parse(''))).toThrow()
  expect(store.transaction(() => store.quickTransaction(isSynced))).toBe(true)
})

it('reports a full disk if there is no space for updating the database', () => {
  const steps = migrations as string[]
  steps.push('CREATE TABLE big (data); PRAGMA max_page_count = 1; INSERT INTO big VALUES (zeroblob(1000000))')
  onTestFinished(() => void steps.pop())
  expect(() => openStore(':memory:')).toThrow('The disk is full. Free some space, then start again.')
})
