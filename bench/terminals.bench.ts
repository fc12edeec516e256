/*
 * Starts a host process with a new data directory, lets a shell print 50 MB, and follows the
 * output over a socket. Meanwhile, a loop repeats another request to find the longest wait, and
 * samples the host's memory. `watchScreen` keeps just the last 100 characters, and the loop ends
 * when the closing marker appears in them. The host is killed before its directory is removed,
 * even if a measurement throws.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { HostSocketFrame } from '../renderer/contracts/wire/frames.ts'
import { startHostProcess } from '../host/testing/startHostProcess.ts'
import { createTestClient, type TestSocket } from '../host/testing/testClient.ts'

/*
 * Measures a program that prints 50 MB while a window watches: how long that takes, how long other requests
 * to the host take meanwhile, and how much memory the host needs.
 */

const MEGABYTES = 50
const MEMORY_LIMIT_MB = 150
const SHELL = 'flood'

const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-bench-'))
const host = await startHostProcess(dataDir)
try {
  const client = await createTestClient(host.address, host.credential)
  const screen = watchScreen(await client.connect())
  await client.post('/api/terminal/start', {
    shellId: SHELL,
    projectLocation: { kind: 'posix', path: tmpdir() },
  })
  await pause(500)
  const before = residentMegabytes()

  const began = performance.now()
  const bytes = MEGABYTES * 1_000_000
  // `head` may cut the text in the middle of a line, so the first `echo` ends that line. The
  // marker is computed, because the terminal also echoes the command itself.
  const script = `PATH=/usr/bin:/bin; base64 /dev/urandom | head -c ${bytes}; echo; echo flood-$((40 + 2))`
  await client.post(`/api/threads/${SHELL}/terminal/write`, { data: `${script}\r` })
  let peak = before
  let longestWait = 0
  while (!screen.shows('flood-42')) {
    const asked = performance.now()
    await client.get('/.well-known/quorvane/environment')
    longestWait = Math.max(longestWait, performance.now() - asked)
    peak = Math.max(peak, residentMegabytes())
    await pause(20)
  }
  const seconds = ((performance.now() - began) / 1000).toFixed(1)
  const verdict = peak - before > MEMORY_LIMIT_MB ? ` (over ${MEMORY_LIMIT_MB})` : ''
  console.log(`${MEGABYTES} MB printed and followed to the end: ${seconds} s`)
  console.log(`longest wait for another answer: ${Math.round(longestWait)} ms`)
  console.log(`memory: ${before} MB before, ${peak - before} MB more at most${verdict}`)
} finally {
  await host.kill()
  rmSync(dataDir, { recursive: true, force: true })
}

/**
 * `rss=` prints the number without a heading, in kilobytes: 123456 becomes 123.
 */
function residentMegabytes(): number {
  return Math.round(Number(execFileSync('ps', ['-o', 'rss=', '-p', String(host.pid)])) / 1000)
}

/** Follows the terminal's output like a client: if a part is missing, requests the whole screen again. */
function watchScreen(socket: TestSocket) {
  let watchId = 0
  let cursor = 0
  let newest = ''
  const watch = () => {
    // With a new id for each request, `follow` ignores output that still belongs to an earlier
    // watch.
    watchId += 1
    socket.send({ type: 'terminal-watch', id: SHELL, cursorSync: { version: 1, watchId: String(watchId) } })
  }
  const follow = (frame: HostSocketFrame) => {
    if (frame.type === 'terminal-watch-result' && frame.cursorSync.result.status === 'ready') {
      cursor = frame.cursorSync.result.toCursor
      newest = frame.cursorSync.result.data.slice(-100)
    } else if (frame.type === 'terminal-output' && frame.cursorSync?.watchId === String(watchId)) {
      const { fromCursor, toCursor } = frame.cursorSync
      // With the cursor at 600, a frame that starts at 700 shows that 100 are missing. The cursor
      // stays where it is until the requested screen arrives and replaces both cursor and tail.
      if (fromCursor > cursor) return watch()
      cursor = toCursor
      // Joining the old tail with the new data finds a marker even if it is split between two
      // frames.
      newest = (newest + frame.data).slice(-100)
    }
  }
  // Don't store the messages: the test client's own list would keep all 50 MB.
  socket.frames.push = (...frames) => {
    frames.forEach(follow)
    return 0
  }
  watch()
  return { shows: (text: string) => newest.includes(text) }
}
