/*
 * Plays the host's side of a terminal watch for `runShellScriptWithCompletion`: a fake sender
 * records the requests, and `answer` passes results back. The same `not-found` error arrives
 * before and after a snapshot of a running shell, and only the second one may complete the script.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { handleRemoteTerminalServerMessage, setRemoteTerminalSocketSender } from '../feed/terminalFeeds.ts'
import { runShellScriptWithCompletion } from './runShellScript.ts'

afterEach(stopFakeHosts)

it('ends a script if its shell has disappeared, but not if the shell is still starting', async () => {
  startFakeHost()
  const sender = vi.fn(() => true)
  const onCompleted = vi.fn()
  const answer = (result: object) => {
    // Read from the latest request on each call, so that an answer after a reconnect belongs to
    // the current watch.
    const [{ cursorSync }] = sender.mock.lastCall as unknown as [{ cursorSync: { watchId: string } }]
    const { watchId } = cursorSync
    const frame = {
      type: 'terminal-watch-result',
      id: 'shell:s',
      cursorSync: { version: 1, watchId, result },
    }
    handleRemoteTerminalServerMessage('host', frame as never)
  }
  const connect = () => setRemoteTerminalSocketSender('host', sender, { cursorSyncVersion: 1 })
  const reconnect = () => {
    setRemoteTerminalSocketSender('host', null)
    connect()
  }
  const notFound = { status: 'error', code: 'not-found', retryable: true }

  connect()
  runShellScriptWithCompletion({
    shellId: 'shell:s',
    script: 'npm ci',
    locationKind: 'posix',
    remoteServerId: 'host',
    onCompleted,
  })
  answer(notFound)
  expect(onCompleted).not.toHaveBeenCalled()

  reconnect()
  // A prompt followed by the mark for its end, which makes the shell count as ready. It has 10
  // code units, so the snapshot covers the cursors 0 to 10.
  const data = '$ \x1b]133;B\x07'
  answer({
    status: 'ready',
    generation: 1,
    fromCursor: 0,
    toCursor: data.length,
    data,
    processState: 'running',
  })
  reconnect()
  answer(notFound)
  expect(onCompleted).toHaveBeenCalledExactlyOnceWith(-1, 'lost')
})
