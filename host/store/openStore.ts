import {
  chmodSync,
  closeSync,
  existsSync,
  openSync,
  readSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { DatabaseSync } from '@photostructure/sqlite'
import { damagedAtStart, diskFullAtStart, FolderTakenError, StartError } from '../startError.ts'
import { isDamage, isDiskFull } from './diskFailure.ts'
import { migrations } from './migrations.ts'

export type SqlValue = string | number | null | Uint8Array

/** Rows come back as plain records; a store function says what they hold. */
export type Statement = {
  run(...values: SqlValue[]): { changes: number | bigint }
  get<Row>(...values: SqlValue[]): Row | undefined
  all<Row>(...values: SqlValue[]): Row[]
}

export type Store = {
  /** Prepares a text once and keeps it. Values go in as parameters, never into the text. */
  prepare(sql: string): Statement
  /** All of it or nothing. A transaction inside another one joins it. */
  transaction<T>(work: () => T): T
  /** The same without waiting for the disk: it outlives a kill, but perhaps not a power cut. For streamed events. */
  quickTransaction<T>(work: () => T): T
  /** Runs once what the open transaction wrote is safe; at once when there is none. */
  afterCommit(followUp: () => void): void
  /** Writes the file anew without what was deleted from it, or overwritten. Takes a second for each hundred MB or so. */
  forgetRemains(): void
  close(): void
}

const WRITE_ANEW = 'VACUUM; PRAGMA wal_checkpoint(TRUNCATE)'

/** Files that this process has open. To open and close one of them in any other way would give up its lock. */
const openFiles = new Set<string>()

type StoreEvents = {
  /** A log of another data file lay beside this one, and is at `path` now. */
  onForeignLog?: (path: string) => void
  /** A part of the file can't be read. Called once. */
  onDamage?: () => void
}

/** Opens the host's one database file and brings it up to date. */
export function openStore(file: string, { onForeignLog, onDamage }: StoreEvents = {}): Store {
  if (file !== ':memory:') {
    keepPrivate(file)
    const foreignLog = openFiles.has(file) ? undefined : setAsideForeignLog(file)
    if (foreignLog) onForeignLog?.(foreignLog)
  }
  let database: InstanceType<typeof DatabaseSync>
  try {
    database = new DatabaseSync(file)
    // Two hosts on one file would undo each other's work; the lock ends with the process, however that ends.
    database.exec(`
      PRAGMA locking_mode = EXCLUSIVE;
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = FULL;
      PRAGMA foreign_keys = ON;
      BEGIN IMMEDIATE; COMMIT`)
    migrate(database, file)
    giveRoomBack(database)
  } catch (error) {
    if (error instanceof StartError) throw error
    if (isDiskFull(error)) throw diskFullAtStart()
    const reason = error instanceof Error ? error.message : String(error)
    if (/locked/.test(reason))
      throw new FolderTakenError(
        `Another running host uses the data file ${file}. End it first, or choose another folder with --data.`,
      )
    throw damagedAtStart(file, reason)
  }
  openFiles.add(file)

  const statements = new Map<string, Statement>()
  let isDamageTold = false

  function watched(statement: Statement): Statement {
    const watch =
      <Values extends unknown[], Result>(work: (...values: Values) => Result) =>
      (...values: Values): Result => {
        try {
          return work.apply(statement, values)
        } catch (error) {
          if (isDamage(error) && !isDamageTold) {
            isDamageTold = true
            onDamage?.()
          }
          throw error
        }
      }
    return { run: watch(statement.run), get: watch(statement.get), all: watch(statement.all) } as Statement
  }
  let open = false
  let committed: (() => void)[] = []

  function transaction<T>(work: () => T, isSynced: boolean): T {
    if (open) return work()
    let result
    try {
      if (!isSynced) database.exec('PRAGMA synchronous = NORMAL')
      database.exec('BEGIN IMMEDIATE')
      open = true
      result = work()
      database.exec('COMMIT')
    } catch (error) {
      committed = []
      // A full disk has ended the transaction already.
      if (database.isTransaction) database.exec('ROLLBACK')
      throw error
    } finally {
      open = false
      if (!isSynced) database.exec('PRAGMA synchronous = FULL')
    }
    const followUps = committed
    committed = []
    for (const followUp of followUps) followUp()
    return result
  }

  return {
    prepare(sql) {
      let statement = statements.get(sql)
      if (!statement) statements.set(sql, (statement = watched(database.prepare(sql) as Statement)))
      return statement
    },
    transaction: (work) => transaction(work, true),
    quickTransaction: (work) => transaction(work, false),
    afterCommit(followUp) {
      if (open) committed.push(followUp)
      else followUp()
    },
    forgetRemains() {
      database.exec(WRITE_ANEW)
    },
    close() {
      // Prepared statements keep the file open until they are collected, and with it the lock. Leaving the log
      // mode gives the lock back and leaves one plain file.
      database.exec(
        'PRAGMA journal_mode = DELETE; PRAGMA locking_mode = NORMAL; SELECT count(*) FROM sqlite_schema',
      )
      database.close()
      openFiles.delete(file)
    },
  }
}

/** The folder may be one that others can read. The database gives its log the permissions of this file. */
function keepPrivate(file: string): void {
  // Closing a file gives up all locks that this process has on it, so one that exists is not opened.
  if (!existsSync(file)) writeFileSync(file, '', { mode: 0o600, flag: 'a' })
  for (const part of [file, `${file}-wal`]) if (existsSync(part)) chmodSync(part, 0o600)
}

/**
 * After a crash the database writes what the log beside the file says into that file, also into a backup that was put in its
 * place. One that a host has closed says in its header that it has no log.
 */
function setAsideForeignLog(file: string): string | undefined {
  const log = `${file}-wal`
  if (!statSync(log, { throwIfNoEntry: false })?.size || !isWithoutLog(file)) return undefined
  const aside = `${log}-${new Date().toISOString().replace(/\D/g, '')}`
  renameSync(log, aside)
  return aside
}

function isWithoutLog(file: string): boolean {
  const header = Buffer.alloc(20)
  const descriptor = openSync(file, 'r')
  try {
    return readSync(descriptor, header) === header.length && header[18] === 1 && header[19] === 1
  } finally {
    closeSync(descriptor)
  }
}

const WORTH_WAITING = 32 * 1024 * 1024

/** The room of what was deleted stays in the file until that is written anew. Nobody works yet while the host starts. */
function giveRoomBack(database: InstanceType<typeof DatabaseSync>): void {
  const count = (pragma: string) =>
    Number(Object.values(database.prepare(`PRAGMA ${pragma}`).get() as Record<string, number>)[0])
  const [free, all] = [count('freelist_count'), count('page_count')]
  if (free * count('page_size') < WORTH_WAITING || free < all / 2) return
  try {
    database.exec(WRITE_ANEW)
  } catch {
    // It takes room for a second file, which the disk may lack.
  }
}

function migrate(database: InstanceType<typeof DatabaseSync>, file: string): void {
  const { user_version: version } = database.prepare('PRAGMA user_version').get() as { user_version: number }
  if (version > migrations.length) {
    throw new StartError(
      `The data file ${file} was written by a newer version of Quorvane. Update to open it.`,
    )
  }
  for (let next = version; next < migrations.length; next += 1) {
    database.exec('BEGIN IMMEDIATE')
    try {
      database.exec(migrations[next]!)
      database.exec(`PRAGMA user_version = ${next + 1}`)
      database.exec('COMMIT')
    } catch (error) {
      if (database.isTransaction) database.exec('ROLLBACK')
      throw error
    }
  }
}
