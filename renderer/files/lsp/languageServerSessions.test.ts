/*
 * Tests the session manager with the real transport and document sync, replacing only the bridge
 * to the host. The mock records host calls as short strings, so that a test can compare the exact
 * order of starts, stops and document notifications. Status events are sent by hand to the
 * listeners that the transports register.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { LanguageServerEvent } from '../../contracts/records/projects/languageServerEvent.ts'
import type { SyncedModel } from './LspDocumentSync.ts'
import { LspSessionManager } from './LspSessionManager.ts'
import { pageName } from './pageName.ts'

const host = vi.hoisted(() => ({
  calls: [] as string[],
  listeners: new Set<(event: LanguageServerEvent) => void>(),
  stopping: Promise.resolve(),
}))
vi.mock('../../runtime/bridge.ts', () => ({
  // Answers lspStart with undefined, which counts as running, because only an isRunning of false
  // means otherwise.
  async callHost(
    name: string,
    { message }: { message?: { method: string; params: { textDocument: { version?: number } } } },
  ) {
    // Example: textDocument/didChange with version 2 becomes 'didChange 2', while didSave has no
    // version and becomes 'didSave'.
    host.calls.push(
      message ? `${message.method.split('/')[1]} ${message.params.textDocument.version ?? ''}`.trim() : name,
    )
    if (name === 'lspStop') await host.stopping
  },
  readBridge: () => ({
    onLanguageServerEvent(listener: (event: LanguageServerEvent) => void) {
      host.listeners.add(listener)
      return () => host.listeners.delete(listener)
    },
  }),
}))

const location = { kind: 'posix', path: '/app' } as const
let sessions: LspSessionManager
const report = (status: 'starting' | 'ready' | 'error') =>
  host.listeners.forEach((listener) =>
    listener({ type: 'lsp-status', sessionId: `p:typescript:${pageName}`, status }),
  )

beforeEach(() => {
  host.calls = []
  host.listeners.clear()
  sessions = new LspSessionManager(() => ({ dispose() {} }))
})

it('starts a language server again only after the former one has stopped', async () => {
  const release = sessions.retainProject('p')
  // The first two files share one server and the third has none, so this sends a single lspStart.
  await Promise.all(['a.ts', 'b.js', 'c.md'].map((path) => sessions.ensureServer('p', location, path)))
  let finishStop = () => {}
  host.stopping = new Promise((resolve) => (finishStop = resolve))
  release()
  const next = sessions.ensureServer('p', location, 'a.ts')
  // The timer fires after the pending promise callbacks, so a start that didn't wait for the stop
  // would be recorded by now.
  await new Promise((resolve) => setTimeout(resolve))
  expect(host.calls).toEqual(['lspStart', 'lspStop'])
  finishStop()
  expect(await next).toBeDefined()
  sessions.stopAll()
  await expect.poll(() => host.calls).toEqual(['lspStart', 'lspStop', 'lspStart', 'lspStop'])
})

it('sends a restarted language server only the current text and the last save', async () => {
  let type = () => {}
  const nothing = { dispose() {} }
  const model = {
    uri: 'file:///app/a.ts',
    getValue: () => '',
    onDidChangeContent: (listener: () => void) => ((type = listener), nothing),
    onWillDispose: () => nothing,
  } as unknown as SyncedModel
  const documents = (await sessions.ensureServer('p', location, 'a.ts'))!
  documents.bindModel(model, 'a.ts')
  type()
  report('starting')
  // Isn't sent, because the server is restarting. Opening the file again resets the version to 1,
  // so the edit after 'ready' is 'didChange 2'.
  type()
  documents.didSave('a.ts', 'one')
  documents.didSave('a.ts', 'two')
  report('ready')
  type()
  await expect
    .poll(() => host.calls)
    .toEqual(['lspStart', 'didOpen 1', 'didChange 2', 'didOpen 1', 'didSave', 'didChange 2'])

  report('error')
  expect(sessions.getSession('p', 'a.ts')).toBeUndefined()
})
