// Two starts at once would install and build over each other, and one after an update would replace what the running
// host has yet to load. So the first holds a local socket for as long as it lives. Without packages: they may be missing.
import { rmSync, statSync } from 'node:fs'
import { connect, createServer } from 'node:net'

/** What every system allows for the path of a socket. */
const MAX_SOCKET_PATH = 100
const WAITING_SHOWS_AFTER_MS = 1000

/**
 * Runs `prepare`, unless a process that has done so still lives; answers whether it did. Waits for one that is at it,
 * and takes its place when it fails.
 */
export async function prepareOnce(address, prepare, onWaiting = () => {}) {
  if (address.length > MAX_SOCKET_PATH) return prepareAnyway(prepare)
  for (;;) {
    const place = await takePlace(address)
    if (place === 'unavailable') return prepareAnyway(prepare)
    if (place !== 'taken') {
      await prepare()
      place.tellPrepared()
      return true
    }
    const made = madeAt(address)
    const outcome = await askHolder(address, onWaiting)
    if (outcome === 'prepared') return false
    // A process that was killed leaves its socket behind. Another start may have put its own there since.
    if (outcome === 'nobody' && made !== undefined && madeAt(address) === made)
      rmSync(address, { force: true })
  }
}

/** A pipe of Windows ends with its process, and looking at it as at a file would connect to it. */
const madeAt = (path) =>
  process.platform === 'win32' ? undefined : statSync(path, { throwIfNoEntry: false })?.mtimeMs

async function prepareAnyway(prepare) {
  await prepare()
  return true
}

function takePlace(address) {
  let isPrepared = false
  const waiting = new Set()
  const server = createServer((socket) => {
    socket.on('error', () => socket.destroy()).unref()
    if (isPrepared) socket.end('prepared')
    else waiting.add(socket)
  })
  // The host ends when it wants to, not when this does.
  server.unref()
  const place = {
    tellPrepared() {
      isPrepared = true
      for (const socket of waiting) socket.end('prepared')
    },
  }
  return new Promise((resolve) => {
    // Some file systems have no sockets. Then starts are on their own.
    server.once('error', ({ code }) => resolve(code === 'EADDRINUSE' ? 'taken' : 'unavailable'))
    server.listen(address, () => {
      process.once('exit', () => server.close())
      resolve(place)
    })
  })
}

function askHolder(address, onWaiting) {
  return new Promise((resolve) => {
    const timer = setTimeout(() => onWaiting(), WAITING_SHOWS_AFTER_MS)
    const socket = connect(address)
    let isConnected = false
    socket.once('connect', () => (isConnected = true))
    socket.once('data', () => resolve('prepared'))
    socket.on('error', () => undefined)
    socket.once('close', () => {
      clearTimeout(timer)
      resolve(isConnected ? 'ended' : 'nobody')
    })
  })
}
