/*
 * Runs one host and one socket for all tests, starts shells over HTTP, and reads what a window
 * would receive from the frames collected by the socket. `start` and `write` cause the work, while
 * `screen` and `events` derive their results from the same list of frames, and `socket.next` or
 * `expect.poll` waits until the wanted state appears. Frames of earlier steps stay in that list,
 * so each test has its own shell ids, and a second event of the same type shows up as a higher
 * count.
 */
import { tmpdir } from 'node:os'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import { createTestClient, type TestSocket } from '../testing/testClient.ts'

let host: TestHost
let socket: TestSocket
beforeAll(async () => {
  host = await startTestHost()
  socket = await host.client.connect()
})
afterAll(() => host.stop())

const start = (shellId: string, path = tmpdir()) =>
  host.client.post('/api/terminal/start', { shellId, projectLocation: { kind: 'posix', path } })
const write = (shellId: string, data: string) =>
  host.client.post(`/api/threads/${shellId}/terminal/write`, { data })

/** Returns what a window displays after applying all frames in order. */
function screen(id: string): string {
  const texts = socket.frames.map((frame) => {
    if (frame.type === 'terminal-output' && frame.id === id) return frame.data
    if (frame.type !== 'terminal-watch-result' || frame.id !== id) return ''
    // The answer to a watch request carries text only with the status `ready`. Other answers add
    // nothing to the screen.
    return frame.cursorSync.result.status === 'ready' ? frame.cursorSync.result.data : ''
  })
  return texts.join('')
}
const events = (type: string) =>
  socket.frames.flatMap((frame) => {
    const event = frame.type === 'event' ? (frame.event as { type: string; threadId?: string }) : undefined
    return event?.type === type ? [event] : []
  })

it('lets several windows use the same shell, and still shows its output after it has ended', async () => {
  // The watch may come before the shell exists: the host connects the two when the shell starts.
  socket.send({ type: 'terminal-watch', id: 's1', cursorSync: { version: 1, watchId: 'w1' } })
  await start('s1')
  // The terminal also echoes the typed line, but that doesn't contain `42 `, so only the evaluated
  // result ends the wait.
  await write('s1', 'echo "$((6 * 7)) $0"\r')
  await socket.next(() => screen('s1').includes('42 '))
  await host.client.post('/api/threads/s1/terminal/resize', { cols: 50, rows: 12 })
  expect(await host.client.call('readTerminalSize', { threadId: 's1' })).toEqual({ cols: 50, rows: 12 })
  await write('s1', 'stty size\r')
  // `stty size` prints the rows before the columns.
  await socket.next(() => screen('s1').includes('12 50'))

  // A second window that starts the same shell gets the running one.
  await start('s1')
  expect(events('thread-reset')).toEqual([])
  await write('s1', 'exit 3\r')
  await socket.next(() => events('thread-exited').length > 0)
  expect(events('thread-exited')).toEqual([{ type: 'thread-exited', threadId: 's1', exitCode: 3 }])
  const snapshot = await host.client.call<{ data: string }>('readTerminalSnapshot', { threadId: 's1' })
  expect(snapshot).toMatchObject({ processState: 'exited', data: expect.stringContaining('42 ') as string })
  // An ended shell can still be read, but no longer written to.
  await expect(write('s1', 'x')).rejects.toMatchObject({ status: 404 })

  await start('s1')
  // Here a new process replaces an ended one, which is the case that the host announces.
  await socket.next(() => events('thread-reset').length > 0)
  expect(events('thread-reset')).toEqual([{ type: 'thread-reset', threadId: 's1' }])
  await host.client.post('/api/threads/s1/terminal/close')
  // The exit with code 3 is still in the list, so the second exit makes the count 2.
  await socket.next(() => events('thread-exited').length > 1)
  expect(await host.client.call('readTerminalSnapshot', { threadId: 's1' })).toBeNull()
})

it('reports which programs run in a shell, and nothing for an idle shell', async () => {
  const program = () => host.client.get<{ program: string | null }>('/api/threads/s5/terminal/program')
  await start('s5')
  await write('s5', 'sleep 600\r')
  await expect.poll(program).toEqual({ program: 'sleep' })
  // The host detects that a program is running even without `ps`.
  vi.stubEnv('PATH', '')
  // An empty name means that something runs but can't be named, whereas `null` means that the
  // shell is idle.
  expect(await program()).toEqual({ program: '' })
  vi.unstubAllEnvs()
  await write('s5', '\x03')
  await expect.poll(program).toEqual({ program: null })
  const projectLocation = { kind: 'posix', path: tmpdir() } as const
  const list = () => host.client.call('listShellPrograms', { projectLocation })
  expect(await list()).toEqual({ programs: [] })
  // The shell shows its prompt again at once, but a program in the background still counts as
  // running.
  await write('s5', 'sleep 600 > /dev/null &\r')
  await expect.poll(list).toEqual({ programs: [{ shellId: 's5', program: 'sleep' }] })
})

it('refuses to start a shell in a missing folder or without permission', async () => {
  await expect(start('s2', '/no/such/folder')).rejects.toMatchObject({ status: 404 })

  const token = new URLSearchParams(new URL(host.pairingLink()).hash.slice(1)).get('token')!
  // The folder in the request exists, so the refusal can only come from the missing scope
  // `terminal:operate`.
  const viewer = await createTestClient(host.address, token, ['session:read', 'terminal:read'])
  const body = { shellId: 's3', projectLocation: { kind: 'posix', path: tmpdir() } }
  await expect(viewer.post('/api/terminal/start', body)).rejects.toMatchObject({ code: 'scope_missing' })
})
