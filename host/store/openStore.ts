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

/** A prepared SQL statement. Returns rows as plain records, whose type the caller specifies. */
export type Statement = {
  run(...values: SqlValue[]): { changes: number | bigint }
  get<Row>(...values: SqlValue[]): Row | undefined
  all<Row>(...values: SqlValue[]): Row[]
}

export type Store = {
  /** Prepares and caches a statement. Pass values as parameters, never in the text. */
  prepare(sql: string): Statement
  /** Runs the writes atomically. A nested transaction joins the outer one. */
  transaction<T>(work: () => T): T
  /**
   * Like `transaction`, but doesn't wait for the disk: the data survives a killed process, but perhaps not a
   * power failure. For streamed events.
   */
  quickTransaction<T>(work: () => T): T
  /** Calls back after the open transaction has been committed, or immediately if there is none. */
  afterCommit(followUp: () => void): void
  /**
   * Rewrites the database file without the remains of deleted and overwritten data. Takes about a second per
   * 100 MB.
   */
  forgetRemains(): void
  close(): void
}

const WRITE_ANEW = 'VACUUM; PRAGMA wal_checkpoint(TRUNCATE)'

/**
 * The database files that this process has open. Opening and closing one of them again would release its
 * lock.
 */
const openFiles = new Set<string>()

type StoreEvents = {
  /**
   * Called if the write-ahead log beside the database file belonged to another database. The log was moved to
   * `path`.
   */
  onForeignLog?: (path: string) => void
  /** Called once, when a part of the database file turns out to be damaged. */
  onDamage?: () => void
}

/** Opens the host's database and applies pending migrations. */
export function openStore(file: string, { onForeignLog, onDamage }: StoreEvents = {}): Store {
  if (file !== ':memory:') {
    keepPrivate(file)
    const foreignLog = openFiles.has(file) ? undefined : setAsideForeignLog(file)
    if (foreignLog) onForeignLog?.(foreignLog)
  }
  let database: InstanceType<typeof DatabaseSync>
  try {
    database = new DatabaseSync(file)
    // The exclusive lock keeps a second host from using the same file. The system releases it when the
    // process ends, even after a crash.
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
      // If the disk was full, SQLite has already rolled back the transaction itself.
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
      // After `close`, prepared statements would keep the file open and locked until they are
      // garbage-collected. Leaving WAL mode first releases the lock, and merges the write-ahead log into the
      // file.
      database.exec(
        'PRAGMA journal_mode = DELETE; PRAGMA locking_mode = NORMAL; SELECT count(*) FROM sqlite_schema',
      )
      database.close()
      openFiles.delete(file)
    },
  }
}

/**
 * Makes the database readable by its owner only, since the folder may be shared. SQLite creates the
 * log with the same permissions.
 */
function keepPrivate(file: string): void {
  // Don't open an existing file: closing it would release all locks that this process holds on it.
  if (!existsSync(file)) writeFileSync(file, '', { mode: 0o600, flag: 'a' })
  for (const part of [file, `${file}-wal`]) if (existsSync(part)) chmodSync(part, 0o600)
}

/**
 * Moves away a write-ahead log that doesn't belong to this database file. A crash leaves the log behind, and
 * SQLite would apply it even to a backup that the user has since put in the file's place. If the file's
 * header says that the database was closed properly, the log can't be its own.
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

/**
 * Shrinks the database file if most of it is free space, which SQLite doesn't release by itself. Done at the
 * start, when no user is waiting on the host yet.
 */
function giveRoomBack(database: InstanceType<typeof DatabaseSync>): void {
  const count = (pragma: string) =>
    Number(Object.values(database.prepare(`PRAGMA ${pragma}`).get() as Record<string, number>)[0])
  const [free, all] = [count('freelist_count'), count('page_count')]
  if (free * count('page_size') < WORTH_WAITING || free < all / 2) return
  try {
    database.exec(WRITE_ANEW)
  } catch {
    // Ignore errors: rewriting the file needs space for a second copy, which the disk may lack.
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
