/*
 * Runs a TerminalSession on a real xterm widget against a fake host, and checks what is drawn,
 * sent and reported. The tests play the host through the callbacks that the session hands to
 * `watch`, and the user through `session.type`. They read results from the widget's buffer, the
 * sent texts and the session's status. The widget parses output asynchronously, so drawn text is
 * polled for first. The tests of links, file references and shell folders need no session.
 */
import { Terminal } from '@xterm/xterm'
import { expect, it, onTestFinished, vi } from 'vitest'
import { HOST_NOTE_START } from '../../contracts/wire/names.ts'
import { dynamicActivate } from '../../frame/text/i18n.ts'
import { hostUnreachableError } from '../../runtime/client/errors.ts'
import type { TerminalFeedCallbacks } from '../feed/TerminalWatchFeed.ts'
import { findFileReferences } from './findFileReferences.ts'
import { followShellFolder } from './followShellFolder.ts'
import { registerTerminalInputQueue } from './TerminalInputQueue.ts'
import { TerminalLinkProvider } from './TerminalLinkProvider.ts'
import { TerminalSession } from './TerminalSession.ts'

/**
 * `host` remains the first watch's callbacks, even after the session has closed that watch.
 * `snapshot` goes to the newest open watch, and does nothing if none is open.
 */
function openSession(readScrollback = (): Promise<string> | undefined => undefined) {
  const widget = new Terminal({ cols: 20, rows: 5, allowProposedApi: true })
  const watches: TerminalFeedCallbacks[] = []
  const sent: string[] = []
  const write = vi.fn(async (data: string): Promise<unknown> => sent.push(data))
  const session = new TerminalSession(widget, {
    watch(callbacks) {
      watches.push(callbacks)
      // Closing a watch removes its callbacks, so a test can tell a reload by `host` missing from
      // `watches`.
      return () => void watches.splice(watches.indexOf(callbacks), 1)
    },
    readScrollback,
    write,
    isCurrent: () => true,
  })
  // The widget's own answers to queries arrive here too, and so reach `sent` in the same way as
  // keys.
  widget.onData((data) => session.type(data))
  // This must open the watch at once, because `watches[0]` is read below without waiting.
  session.start()
  const facts = {
    status: 'ready',
    generation: 1,
    fromCursor: 0,
    processState: 'running',
    terminalSize: null,
  } as const
  const snapshot = (data: string) => watches.at(-1)?.onSnapshot?.({ ...facts, data, toCursor: data.length })
  const line = () => widget.buffer.active.getLine(0)?.translateToString(true)
  // Covers the whole buffer, including rows that have scrolled out of the five visible ones.
  const lines = () =>
    Array.from({ length: widget.buffer.active.length }, (_, row) =>
      widget.buffer.active.getLine(row)?.translateToString(true),
    )
  return { session, watches, sent, write, snapshot, line, lines, host: watches[0]! }
}

it('answers terminal queries in new output, but not those in the snapshot', async () => {
  const { session, host, sent, snapshot, line } = openSession()
  snapshot('old\x1b[6n')
  host.onOutput?.(' new\x1b[6n')
  // The query `\x1b[6n` asks for the cursor's position. "old new" fills seven cells, so the answer
  // is row 1, column 8. An answer to the snapshot's own query would have named column 4.
  await expect.poll(() => sent).toEqual(['\x1b[1;8R'])
  // The mock reads the first row at the moment it is called, so its result proves that the exit is
  // reported after "again" has been drawn.
  const onExited = vi.fn(line)
  session.listener = { onExited }
  snapshot('again')
  host.onExited?.(3)
  await expect.poll(() => onExited.mock.results).toMatchObject([{ value: 'again' }])
})

it('shows that the connection is lost until the host answers again, unless the program has ended', () => {
  const { session, host, snapshot } = openSession()
  const isDisconnected = () => session.status.getState().isDisconnected
  snapshot('old')
  host.onDisconnected?.()
  expect(isDisconnected()).toBe(true)
  snapshot('old and new')
  expect(isDisconnected()).toBe(false)
  host.onExited?.(0)
  host.onDisconnected?.()
  expect(isDisconnected()).toBe(false)
})

it('translates notes that the host adds below the output', async () => {
  await dynamicActivate('de')
  // Later tests expect English notes, so the language is restored even if this test fails.
  onTestFinished(() => dynamicActivate('en'))
  const { snapshot, lines } = openSession()
  snapshot(`$ serve${HOST_NOTE_START}Port 80 is already taken.\r\n`)
  // "Port 80" also occurs in the translation, so it shows that the note has been drawn. Joining
  // the rows mends words that wrap at column 20.
  await expect.poll(() => lines().join('')).toContain('Port 80')
  expect(lines().join('')).not.toContain('already')
})

it('draws a long history completely, wherever it is split', async () => {
  const { snapshot, line } = openSession()
  // The first piece ends in the middle of the emoji's surrogate pair.
  snapshot(`${'x\r'.repeat(4095)}x🌱${'!\b'.repeat(9000)}`)
  // The returns and backspaces make everything overprint one row. The first 8,191 units are "x\r"
  // 4,095 times and one "x", so a piece of 8,192 units ends after the emoji's first half.
  await expect.poll(line).toBe('x🌱!')
})

it('shows no output of a process that was replaced while the output was being drawn', async () => {
  const { host, snapshot, line } = openSession()
  snapshot('old')
  // No time passes between these calls, so the widget hasn't parsed "old" yet when the reset
  // comes. Without care, the row would read "oldnew".
  host.onReset?.()
  host.onOutput?.('new')
  await expect.poll(line).toBe('new')
})

it("keeps a shell's output above that of the next shell if the shell ended because its host stopped", async () => {
  const { session, host, snapshot, lines } = openSession()
  snapshot('$ make\r\n\x1b[31mso long that it wraps')
  // The second line has 21 characters, so its last "s" wraps onto a row of its own. Once that row
  // exists, everything has been drawn.
  await expect.poll(lines).toContain('s')
  session.listener = { onGone: () => session.keepPast() }
  host.onWatchError?.({ status: 'error', code: 'not-found', retryable: false })
  snapshot('$ ')
  // A second snapshot redraws the next shell, and the rows kept from the first shell must survive
  // that as well.
  snapshot('$ ls')
  await expect.poll(lines).toContain('$ ls')
  expect(lines().slice(0, 5)).toEqual(['$ make', 'so long that it wrap', 's', '', 'This shell ended whe'])
})

it.each([
  ['adds a note if its program was running', false, 'This program has end'],
  ['adds no note if its program had already ended', true, undefined],
])('when the host has lost a terminal, %s', async (_how, hasEnded, note) => {
  const { session, host, snapshot, lines } = openSession()
  // The last sequence puts the cursor back into row 1, above the hint. A note written at the
  // cursor would overwrite the program's last screen instead of following it.
  snapshot('> Ask me\r\n? for help\x1b[1;3H')
  await expect.poll(lines).toContain('? for help')
  if (hasEnded) host.onExited?.(0)
  session.listener = { onGone: () => session.noteLoss() }
  // At first, the host reports an error that is retried, and then one that isn't.
  for (const retryable of [true, false])
    host.onWatchError?.({ status: 'error', code: 'not-found', retryable })
  // A note that must not appear can't be polled for, so this waits a fixed time.
  await new Promise((resolve) => setTimeout(resolve, 50))
  const shown = lines().filter(Boolean)
  expect(shown.slice(0, 3)).toEqual(['> Ask me', '? for help', ...(note ? [note] : [])])
  // The host reported two errors, but the note may appear just once.
  expect(shown.join().match(/This/g) ?? []).toHaveLength(note ? 1 : 0)
})

it('reloads the output after too much has arrived at once', async () => {
  const { session, host, watches, snapshot, line } = openSession()
  host.onOutput?.('x'.repeat(1_000_001))
  expect(watches).not.toContain(host)
  // The first watch is closed, so this reaches the new one. The row must then hold "tail" without
  // any of the dropped output.
  snapshot('tail')
  await expect.poll(line).toBe('tail')
  expect(session.status.getState().error).toBeUndefined()
})

it.each([
  ['offers a retry if the host is offline', hostUnreachableError(), true],
  ['offers no retry if the host has no such terminal', new Error('Not found'), false],
])('when the output cannot be loaded, %s', async (_name, failure, retryable) => {
  const { session, host } = openSession(() => Promise.reject(failure))
  host.onResync?.()
  await expect.poll(() => session.status.getState().error?.retryable).toBe(retryable)
})

it('sends input that was typed before the shell was ready, even if its pane is closed', async () => {
  const { session, watches, sent, snapshot } = openSession()
  const leave = registerTerminalInputQueue('t', session.input)
  for (const key of 'ls\r') session.type(key)
  leave()
  session.dispose()
  // This session shares the queue "t" with the closed one. It is ready at once, but its "x" must
  // wait for the older keys.
  const next = openSession()
  registerTerminalInputQueue('t', next.session.input)
  next.snapshot('')
  next.session.type('x')
  // Though disposed, the first session needs a watch to learn when its shell is ready.
  await expect.poll(() => watches).toHaveLength(1)
  expect([...sent, ...next.sent]).toEqual([])
  // Goes to the disposed session's watch, and so releases "ls\r" and then the "x" behind it.
  snapshot('')
  await expect.poll(() => sent.join('')).toBe('ls\r')
  await expect.poll(() => next.sent).toEqual(['x'])
})

it('rejects a text that is too long, but accepts the next keys', async () => {
  const { session, sent, snapshot } = openSession()
  snapshot('')
  const paste = 'x'.repeat(1_000_000)
  // The first text is accepted, the second, of three million characters, is dropped whole, and
  // Control+C still gets through.
  for (const text of [paste, paste.repeat(3), '\x03']) session.type(text)
  // Comparing inside the callback keeps a million characters out of the message of a failed test.
  await expect.poll(() => sent.join('') === `${paste}\x03`).toBe(true)
})

it('accepts input again after keys were lost, once the user stops typing', async () => {
  const { session, host, watches, sent, write, snapshot } = openSession()
  snapshot('$ ')
  vi.useFakeTimers()
  write.mockRejectedValueOnce(new Error('lost'))
  session.type('rm -r ')
  // The command's beginning is lost, so its rest must not reach the shell, where "dist" and Enter
  // would run as a command of their own.
  for (const key of 'dist\r') {
    await vi.advanceTimersByTimeAsync(1000)
    session.type(key)
  }
  // The keys came 1,000 ms apart, which is too short a pause to end the blocking. The 2,000 ms
  // below are enough.
  expect(watches).toEqual([host])
  await vi.advanceTimersByTimeAsync(2000)
  vi.useRealTimers()
  expect(watches).not.toContain(host)
  snapshot('$ ')
  session.type('ls')
  await expect.poll(() => sent).toEqual(['ls'])
})

it('accepts input again if the program was restarted while the host was offline', async () => {
  const { session, host, sent, snapshot } = openSession()
  snapshot('old')
  host.onExited?.(0)
  session.type('lost')
  host.onDisconnected?.()
  // No event announces the restart. The session can learn of it from this snapshot, whose process
  // state is "running".
  snapshot('new')
  session.type('y')
  await expect.poll(() => sent).toEqual(['y'])
})

it.each([
  ['wrapped by the terminal', '日本 https://a.example/some/path.', 'https://a.example/some/path'],
  ['wrapped by the program', 'go https://a.example\r\n/rest then', 'https://a.example/rest'],
  [
    'wrapped within margins',
    '  https://a.example\r\n  /rest&more=12345\r\n  6\r\n\r\n  Enter',
    'https://a.example/rest&more=123456',
  ],
  ['followed by a word on the next line', '  https://a.example\r\n  Then press Enter', 'https://a.example'],
  ['followed by a list on the next line', 'go https://a.example\r\n1. next', 'https://a.example'],
])('links a whole web address %s', async (_name, text, url) => {
  const widget = new Terminal({ cols: 20, rows: 5, allowProposedApi: true })
  await new Promise<void>((resolve) => widget.write(text, resolve))
  const answer = vi.fn()
  // Asks for the first row alone, counted from 1, though the address may continue on rows below
  // it.
  new TerminalLinkProvider(widget, () => undefined).provideLinks(1, answer)
  expect(answer.mock.lastCall).toMatchObject([[{ text: url }]])
})

it.each([
  ['see src/app.py:12:5.', 'src/app.py'],
  ['/repo/src/a.py:7', 'src/a.py'],
])('in the output %j, finds only the file %s', (text, path) => {
  expect(findFileReferences(text, { kind: 'posix', path: '/repo' }).map((found) => found.path)).toEqual([
    path,
  ])
})

it.each(['foo.py:0 ../x.py:3 ~/a.py:1 /etc/a.conf:2', 'res.status(404).send(text.slice(2))'])(
  'in the output %j, finds no files of the project',
  (text) => expect(findFileReferences(text, { kind: 'posix', path: '/repo' })).toEqual([]),
)

it.each([
  ['src/cart.ts(15,21): error TS2322', 'src/cart.ts(15,21)', 15, 21],
  ['src\\Cart.cs(12): error', 'src\\Cart.cs(12)', 12],
  ['  File "/repo/oven.py", line 12, in bake', '/repo/oven.py", line 12', 12],
  ['./deploy.sh: line 3: foo: not found', './deploy.sh: line 3', 3],
  ['at f (src/x.js:1:2)', 'src/x.js:1:2', 1, 2],
  ['x.go:12:5: undefined: y', 'x.go:12:5', 12, 5],
  ['x.ts:12-20 and y', 'x.ts:12-20', 12],
  ['x.ts#L12', 'x.ts#L12', 12],
])('finds the link to a file and line in %j: %s', (written, text, line, column?: number) => {
  const [found, ...others] = findFileReferences(written, { kind: 'posix', path: '/repo' })
  expect(others).toEqual([])
  // Without an expected column, the spread adds nothing, so the column goes unchecked in those
  // cases.
  expect(found).toMatchObject({ text, line, ...(column && { column }) })
})

it("finds the shell's folder before and after the command that printed a given row", async () => {
  const widget = new Terminal({ cols: 20, rows: 5, allowProposedApi: true })
  const foldersAt = followShellFolder(widget)
  const prompt = (address: string) => `\x1b]7;${address}\x07$ `
  // Rows 0 and 2 are prompts that report a folder, and rows 1 and 3 are output. In the second
  // address, the host "desk" must be dropped and "%25" decoded, while the bare "#" stays part of
  // the path.
  const output = ['/repo', '', 'desk/repo/a%25b #1', ''].map((place) =>
    place ? prompt(`file://${place}`) : 'a.ts:1',
  )
  await new Promise<void>((resolve) => widget.write(output.join('\r\n'), resolve))
  // The folder after the command comes first, then the one before it. Row 3 has no later prompt,
  // so it yields one folder.
  expect(foldersAt(1)).toEqual(['/repo/a%b #1', '/repo'])
  expect(foldersAt(3)).toEqual(['/repo/a%b #1'])
})
