import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { CLOSE_LIMIT_MS } from '../host/hostProcess.ts'
import { FolderTakenError, StartError } from '../host/startError.ts'
import { normalizeScopes, type Scope } from '../renderer/contracts/wire/scopes.ts'

/*
 * Lets a second start of Quorvane reach the process that already uses its data folder, through a local socket
 * that only the owner can open.
 */

/**
 * What a second start requests from the running process. `window` and `quick` open one of its windows. The
 * others return a pairing link: `link` for a browser, `attach` for a window that the second process opens,
 * and `network` for other devices, which may then connect.
 */
export type Wish = 'window' | 'quick' | 'link' | 'attach' | 'network'

export type Reply =
  | { kind: 'shown' }
  /**
   * The answer to the requests `link`, `attach` and `network`. A host without windows answers all requests
   * like this.
   */
  | { kind: 'link'; pairingUrl: string; ownerGeneration: string }
  | { kind: 'failed'; reason: string }

const REPLY_LIMIT_MS = 90_000
/**
 * How long to wait for another host that is stopping. Every host ends within this time, even if something
 * delays it.
 */
const END_LIMIT_MS = CLOSE_LIMIT_MS + 5000
/** The longest socket path that all systems allow. */
const MAX_SOCKET_PATH = 100

const addressFile = (dataDir: string) => join(dataDir, 'run', 'address')

/**
 * Whether Quorvane is running with this data folder. Also true if it was killed, because its address file
 * then remains.
 */
export const isDataFolderInUse = (dataDir: string) => existsSync(addressFile(dataDir))

/**
 * Repeats `start` until the data folder is no longer locked. A host that is just starting or stopping locks
 * the folder, but can't answer requests.
 */
export async function startWhenFree<T>(start: () => Promise<T>, isHopeless: () => boolean): Promise<T> {
  const giveUpAt = Date.now() + END_LIMIT_MS
  for (let tries = 0; ; tries += 1) {
    try {
      return await start()
    } catch (error) {
      if (!(error instanceof FolderTakenError) || isHopeless() || Date.now() > giveUpAt) throw error
    }
    if (tries === 0) console.log('Waiting for another Quorvane that ends, or starts, on this data folder.')
    await wait(200)
  }
}

/** Sends a request to the process that uses this data folder. Returns undefined if there is none. */
export async function askRunning(
  dataDir: string,
  wish: Wish,
): Promise<Exclude<Reply, { kind: 'failed' }> | undefined> {
  let socket
  try {
    socket = connect(readFileSync(addressFile(dataDir), 'utf8'))
    await once(socket, 'connect')
  } catch {
    return undefined
  }
  socket.setTimeout(REPLY_LIMIT_MS, () => socket.destroy()).write(wish)
  const answer = await text(socket).catch(() => '')
  if (!answer)
    throw new StartError(
      'Quorvane runs already on this data folder, but does not answer. End it, then start again.',
    )
  const reply = JSON.parse(answer) as Reply
  if (reply.kind === 'failed') throw new StartError(reply.reason)
  return reply
}

/** Whether the process that uses this data folder started before `file` was written, as before an update. */
export function runsSinceBefore(file: string, dataDir: string): boolean {
  const began = statSync(addressFile(dataDir), { throwIfNoEntry: false })
  return began !== undefined && began.mtimeMs < statSync(file).mtimeMs
}

/**
 * Answers later starts of Quorvane, and returns a function that stops this. Only call it while this process
 * has locked the database in the data folder: it deletes the socket of the previous process, which must have
 * ended. Requests over SSH can also contain `scopes`, which limit the rights that the returned link grants.
 */
export async function answerSecondStarts(
  dataDir: string,
  answer: (wish: Wish, scopes?: readonly Scope[]) => Promise<Reply>,
): Promise<() => void> {
  const folder = dirname(addressFile(dataDir))
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { mode: 0o700 })
  const { address, ownFolder = folder } = socketPlace(folder)
  const server = createServer((socket) => {
    socket.on('error', () => socket.destroy())
    socket.once('data', async (asked) => {
      const [wish, ...scopes] = asked.toString().split(' ')
      const limit = scopes.length > 0 ? normalizeScopes(scopes) : undefined
      const reply = await answer(wish as Wish, limit).catch((error: Error): Reply => ({
        kind: 'failed',
        reason: error.message,
      }))
      socket.end(JSON.stringify(reply))
    })
  })
  await once(server.listen(address), 'listening')
  if (process.platform !== 'win32') chmodSync(address, 0o600)
  writeFileSync(addressFile(dataDir), address, { mode: 0o600 })
  return () => {
    server.close()
    for (const path of [folder, ownFolder]) rmSync(path, { recursive: true, force: true })
  }
}

function socketPlace(folder: string): { address: string; ownFolder?: string } {
  if (process.platform === 'win32') return { address: `\\\\.\\pipe\\quorvane-${randomUUID()}` }
  const address = join(folder, 'socket')
  if (Buffer.byteLength(address) <= MAX_SOCKET_PATH) return { address }
  const ownFolder = mkdtempSync(join(tmpdir(), 'quorvane-'))
  return { address: join(ownFolder, 'socket'), ownFolder }
}
