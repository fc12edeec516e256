// Lets only one `npm start` install and build at a time. Two at once would overwrite each other's files, and
// a start after an update would replace files that the running host has yet to load. So the first start holds
// a local socket for as long as it lives. This file uses no packages, since they may not be installed yet.
import { rmSync, statSync } from 'node:fs'
import { connect, createServer } from 'node:net'

/** The length that every system allows for a socket's path. */
const MAX_SOCKET_PATH = 100
const WAITING_SHOWS_AFTER_MS = 1000

/**
 * Runs `prepare`, unless another process has done so and is still running. Returns whether it ran. While
 * another process is preparing, waits for it, and takes over if it fails.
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
    // If nobody answers, a killed process has left its socket behind, so delete it. Keep it if another start
    // has replaced it in the meantime.
    if (outcome === 'nobody' && made !== undefined && madeAt(address) === made)
      rmSync(address, { force: true })
  }
}

/**
 * Returns the time at which the socket was made. On Windows, returns undefined: a pipe ends with its process,
 * and reading its file status would connect to it.
 */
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
  // This server must not keep the process alive, because the host decides when the process ends.
  server.unref()
  const place = {
    tellPrepared() {
      isPrepared = true
      for (const socket of waiting) socket.end('prepared')
    },
  }
  return new Promise((resolve) => {
    // Some file systems don't support sockets. On those, two starts don't wait for each other.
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
