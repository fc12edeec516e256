import { afterEach, expect, it, vi } from 'vitest'
import {
  handleRemoteTerminalServerMessage,
  setRemoteTerminalSocketSender,
} from '../../terminal/feed/terminalFeeds.ts'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { runAgentInstallCommand } from './runAgentInstallCommand.ts'

afterEach(stopFakeHosts)

it('has failed when the host was started anew meanwhile', async () => {
  startFakeHost()
  const sender = vi.fn(() => true)
  const answer = (result: object) => {
    const [{ id, cursorSync }] = sender.mock.lastCall as unknown as [
      { id: string; cursorSync: { watchId: string } },
    ]
    const { watchId } = cursorSync
    const frame = { type: 'terminal-watch-result', id, cursorSync: { version: 1, watchId, result } }
    handleRemoteTerminalServerMessage('host', frame as never)
  }
  const connect = () => setRemoteTerminalSocketSender('host', sender, { cursorSyncVersion: 1 })
  connect()

  const onCommandComplete = vi.fn()
  runAgentInstallCommand({
    label: 'Qwen',
    command: 'npm install -g qwen',
    purpose: 'update',
    project: {
      id: 'p',
      name: 'p',
      createdAt: '',
      remoteServerId: 'host',
      location: { kind: 'posix', path: '/' },
    },
    onCommandComplete,
  })
  const data = '$ \x1b]133;B\x07'
  const cursors = { generation: 1, fromCursor: 0, toCursor: data.length }
  answer({ status: 'ready', ...cursors, data, processState: 'running' })
  setRemoteTerminalSocketSender('host', null)
  connect()
  answer({ status: 'error', code: 'not-found', retryable: true })
  expect(onCommandComplete).toHaveBeenCalledExactlyOnceWith(-1)
})
