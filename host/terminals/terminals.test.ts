/*
 * Runs real shell scripts in pseudo-terminals and checks what simulated windows receive from them.
 * The tests share `terminals` and `watches`: output and exits of a program reach `watches`, which
 * sends frames to the viewers' sockets, and the viewers put the text together again. The exit code
 * is stored in `exits`, so that a test can wait for the end of its program before it reads the
 * result.
 */
import { execFileSync } from 'node:child_process'
import { tmpdir } from 'node:os'
import { afterEach, expect, it, vi } from 'vitest'
import type { HostSocketFrame, HostSocketFrameOf } from '../../renderer/contracts/wire/frames.ts'
import type { HostSocket } from '../hostModule.ts'
import { Terminals } from './terminals.ts'
import { TerminalWatches } from './terminalWatches.ts'

const exits = new Map<string, number>()
const watches = new TerminalWatches((id) => terminals.find(id))
const terminals: Terminals = new Terminals({
  output: (id) => watches.changed(id),
  exit(id, _terminal, exitCode) {
    // Some output may still be held back to be gathered. Sending it before the exit code is stored
    // lets tests read the complete text as soon as `exits` has the id.
    watches.flush(id)
    exits.set(id, exitCode)
  },
})

afterEach(() => {
  terminals.closeAll()
  exits.clear()
})

function run(id: string, script: string) {
  const size = { cols: 80, rows: 24 }
  const env = { PATH: process.env.PATH!, LANG: 'C.UTF-8' }
  const terminal = terminals.start(id, { file: '/bin/sh', args: ['-c', script], cwd: tmpdir(), env, size })
  watches.started(id, terminal)
  return terminal
}

const ended = (id: string) => expect.poll(() => exits.has(id)).toBe(true)

/**
 * Simulates a window that follows a terminal like the client does: it renews its
 * watch whenever output is missing.
 */
function viewer(id: string) {
  let text = ''
  let cursor = 0
  let watchId = 0
  const state = { waitingBytes: 0, baselines: 0 }
  const results: HostSocketFrameOf<'terminal-watch-result'>['cursorSync']['result'][] = []
  const socket = {
    get waitingBytes() {
      return state.waitingBytes
    },
    send(frame: HostSocketFrame) {
      if (frame.type === 'terminal-watch-result') {
        const { result } = frame.cursorSync
        results.push(result)
        if (result.status !== 'ready') return
        state.baselines += 1
        // Positions count UTF-16 units like the length of a string, so 🌱 advances them by 2.
        expect(result.toCursor - result.fromCursor).toBe(result.data.length)
        text = result.data
        cursor = result.toCursor
      } else if (frame.type === 'terminal-output' && frame.cursorSync?.watchId === String(watchId)) {
        const { fromCursor, toCursor } = frame.cursorSync
        expect(toCursor - fromCursor).toBe(frame.data.length)
        // The new watch gets another `watchId`, so frames that still carry the old one are
        // ignored.
        if (fromCursor > cursor) return watch()
        // Skips what is already known: with `cursor` at 10 and a frame from 7, the first 3
        // characters are dropped.
        text += frame.data.slice(cursor - fromCursor)
        cursor = toCursor
      }
    },
  } as HostSocket
  function watch() {
    watchId += 1
    watches.watch(socket, id, { version: 1, watchId: String(watchId) })
  }
  watch()
  return { state, results, socket, read: () => text }
}

it('keeps the whole output of a program that prints and ends at once', async () => {
  const ids = Array.from({ length: 20 }, (_, index) => `short-${index}`)
  const viewers = ids.map(viewer)
  for (const id of ids) run(id, 'head -c 9000 /dev/zero | tr "\\0" x; printf "grün 🌱"; exit 3')
  for (const [index, id] of ids.entries()) {
    await ended(id)
    expect(viewers[index]!.read()).toBe(`${'x'.repeat(9000)}grün 🌱`)
  }
  expect(exits.get('short-0')).toBe(3)
})

it('notes at the end of the output that the program was killed', async () => {
  const terminal = run('killed', "printf 'At work'; kill -9 $$")
  await ended('killed')
  // Signal 9 is reported as 128 + 9.
  expect(exits.get('killed')).toBe(137)
  expect(terminal.snapshot().data).toMatch(/^At work[^]*killed \(SIGKILL\)/)
})

it('sends the output of a terminal to a client that began to watch before the terminal started', async () => {
  const early = viewer('late')
  expect(early.results).toEqual([])
  run('late', 'echo one; sleep 0.1; echo two')
  await ended('late')
  expect(early.read()).toBe('one\r\ntwo\r\n')
  expect(viewer('late').results[0]).toMatchObject({ processState: 'exited', data: 'one\r\ntwo\r\n' })
})

it('reports a retryable error for a terminal that never starts', () => {
  vi.useFakeTimers()
  const { results } = viewer('nobody')
  // Slightly longer than the 9 seconds for which a watch waits for its terminal.
  vi.advanceTimersByTime(9_500)
  vi.useRealTimers()
  expect(results).toEqual([{ status: 'error', code: 'not-found', retryable: true }])
})

it('tells a reconnecting window at once that its shell has ended, and lets it wait for a new one', () => {
  const { results, socket } = viewer('shell:a')
  const chunks = { maxChunkBytes: 4096, maxWindowBytes: 8192, resume: { generation: 1, cursor: 5 } }
  for (const watchId of ['before', 'after'])
    watches.watch(socket, 'shell:a', { version: 2, watchId, ...chunks })
  // The viewer's own watch doesn't resume anything, so it waits. "before" is answered at once, and
  // "after" waits again, which leaves one result.
  expect(results).toEqual([{ status: 'error', code: 'not-found', retryable: true }])
})

it('queues no output for a slow window, which later gets the newest output', async () => {
  const slow = viewer('flood')
  const terminal = run(
    'flood',
    'i=0; while [ $i -lt 60 ]; do i=$((i+1)); head -c 99999 /dev/zero | tr "\\0" y; echo; done; echo end',
  )
  // Above the limit of 262,144 unread bytes, so output is held back. The viewer has already
  // received its empty first snapshot.
  slow.state.waitingBytes = 1_000_000
  await ended('flood')
  expect(slow.read()).toBe('')
  // 60 lines of 99,999 letters and a line break of 2 characters make 6,000,060, far more than is
  // kept.
  expect(terminal.output.end).toBeGreaterThan(6_000_000)

  slow.state.waitingBytes = 0
  await expect.poll(() => slow.read().endsWith('y\r\nend\r\n')).toBe(true)
  expect(slow.read().length).toBeLessThanOrEqual(200_000)
  // The first is the empty snapshot from the start. The second is requested after a frame without
  // data has revealed the gap.
  expect(slow.state.baselines).toBe(2)
})

it("sends a late viewer the program's terminal modes, even if they were set long ago", async () => {
  const terminal = run(
    'modes',
    'printf "\\033[?1049h\\033[?2004h"; i=0; while [ $i -lt 6 ]; do i=$((i+1)); head -c 99999 /dev/zero | tr "\\0" y; echo; done',
  )
  await ended('modes')
  const { data, fromCursor, toCursor } = terminal.snapshot()
  // About 600,000 characters follow the two modes, so these are no longer within the 200,000 that
  // are kept and must be put in front.
  expect(data.slice(0, 20)).toBe('\x1b[?1049h\x1b[?2004hyyyy')
  expect(toCursor - fromCursor).toBe(data.length)
  expect(viewer('modes').read()).toBe(data)
})

it('gives a terminal that is started again a higher generation number', async () => {
  const first = run('again', 'echo first')
  await ended('again')
  const second = run('again', 'echo second; sleep 5')
  const { results } = viewer('again')
  expect(second.generation).toBeGreaterThan(first.generation)
  expect(results[0]).toMatchObject({ generation: second.generation, processState: 'running' })
  terminals.resize('again', { cols: 40, rows: 10 })
  expect(terminals.find('again')!.size).toEqual({ cols: 40, rows: 10 })
})

it('passes on a long paste and the keys after it completely, without blocking the host', async () => {
  const paste = '0123 grün 🌱\n'.repeat(62_500)
  const length = Buffer.byteLength(paste)
  // Without line mode, the program gets the last key though no line break follows it. Without
  // echo, the paste stays out of the output. The pause leaves the paste unread at first.
  const terminal = run(
    'paste',
    `stty -icanon -echo; echo ready; sleep 2; head -c ${length} | cksum; head -c 1`,
  )
  await expect.poll(() => terminal.snapshot().data).toContain('ready')
  const start = Date.now()
  terminal.write(paste)
  terminal.write('!')
  // The program only starts to read after 2 seconds, so a write that waited for it would take
  // longer than this.
  expect(Date.now() - start).toBeLessThan(1500)
  await expect.poll(() => exits.has('paste')).toBe(true)
  const expected = execFileSync('cksum', { input: paste, encoding: 'utf8' })
  expect(terminal.snapshot().data).toBe(`ready\r\n${expected.trim()}\r\n!`)
})

it('survives an impossible terminal size', async () => {
  const terminal = run('wide', 'sleep 0.2; echo printed')
  terminals.resize('wide', { cols: 1e9, rows: 1e9 })
  await ended('wide')
  expect(terminal.snapshot().data).toContain('printed')
})
