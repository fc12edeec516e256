/*
 * Plays the host's side of the terminal connection to check how a run ends when its shell is lost.
 * A fake sender records what the client asks, and `answer` replies to the latest request, so the
 * order of answers must follow the order of requests. Dropping the connection and connecting
 * again, then answering `gone`, stands for a host restart.
 */
import { afterEach, expect, it, vi } from 'vitest'
import {
  handleRemoteTerminalServerMessage,
  setRemoteTerminalSocketSender,
} from '../../terminal/feed/terminalFeeds.ts'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { useUnfinishedRun } from '../../terminal/sign-in/unfinishedRun.ts'
import { useLoginTerminalStore } from '../../terminal/sign-in/useLoginTerminalStore.ts'
import { registerProviderLoginWatcher } from '../providerLoginWatchers.ts'
import { runAgentInstallCommand } from './runAgentInstallCommand.ts'
import { resumeTerminalRun } from './startTerminalRun.ts'

afterEach(stopFakeHosts)

const sender = vi.fn(() => true)
const connect = () => setRemoteTerminalSocketSender('host', sender, { cursorSyncVersion: 1 })
const disconnect = () => setRemoteTerminalSocketSender('host', null)
/**
 * Copies the request's id and watch id into the reply, so call it only after a watch request was
 * the last message sent.
 */
function answer(result: object) {
  const [{ id, cursorSync }] = sender.mock.lastCall as unknown as [
    { id: string; cursorSync: { watchId: string } },
  ]
  const { watchId } = cursorSync
  const frame = { type: 'terminal-watch-result', id, cursorSync: { version: 1, watchId, result } }
  handleRemoteTerminalServerMessage('host', frame as never)
}
/**
 * The escape sequence is the shell integration mark for the end of the prompt, which tells that
 * the shell is ready for input.
 */
const data = '$ \x1b]133;B\x07'
const atPrompt = {
  status: 'ready',
  generation: 1,
  fromCursor: 0,
  toCursor: data.length,
  data,
  processState: 'running',
}
/**
 * Fails a run only after a snapshot has arrived. Before that, the shell may simply not exist yet,
 * so both tests answer with `atPrompt` first.
 */
const gone = { status: 'error', code: 'not-found', retryable: true }

it('reports an update command as failed if the host has restarted meanwhile', () => {
  startFakeHost()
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
  answer(atPrompt)
  disconnect()
  connect()
  answer(gone)
  expect(onCommandComplete).toHaveBeenCalledExactlyOnceWith(-1)
})

it('watches a sign-in again after a page reload, and reports it as failed if the host restarts', async () => {
  startFakeHost()
  connect()
  const stopWatching = vi.fn()
  const watchSignIn = vi.fn(() => stopWatching)
  registerProviderLoginWatcher('deepseek', watchSignIn)
  const agent = { kind: 'deepseek', envKind: 'posix' as const, authState: 'missing' as const }
  const projectLocation = { kind: 'posix' as const, path: '/', remoteServerId: 'host' }
  const left = { shellId: 'login:1', label: 'DeepSeek', purpose: 'login' as const, nonce: 'n' }
  // Stands for what the page stored before the reload. The shell id and the nonce are needed to
  // find the shell and recognize its marker.
  useUnfinishedRun.setState({ run: { ...left, agent, projectLocation } })

  const resumed = resumeTerminalRun()
  // Answers the check whether the shell still runs. The second `atPrompt` below answers the watch
  // that starts afterwards.
  answer(atPrompt)
  await resumed
  expect(watchSignIn).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ status: agent }))
  answer(atPrompt)
  disconnect()
  connect()
  answer(gone)
  // A failed sign-in stays open in the overlay with its exit code, unlike an update, which is
  // ended at once.
  expect(useLoginTerminalStore.getState().active?.failedExitCode).toBe(-1)
  expect(stopWatching).toHaveBeenCalledOnce()
})
