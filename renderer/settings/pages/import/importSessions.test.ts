/*
 * Tests `importSessions` against a fake host, covering a retry after an unclear outcome, two
 * overlapping imports of the same session, and a batch in which one session can't be imported. The
 * fake client answers the capability check and the folder lookup the same way each time, so
 * `sendThreadCommand` is the only call whose result a test changes.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { ImportableSession } from '../../../contracts/procedures/groups/sessionImport.ts'
import { outcomeUncertainError } from '../../../threads/submissions/errors.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { importSessions } from './importSessions.ts'

/**
 * `vi.mock` factories run before the imports of this file, so the mock they use must be created in
 * `vi.hoisted`.
 */
const host = vi.hoisted(() => ({
  sendThreadCommand: vi.fn<(command: { threadId: string }) => Promise<void>>(),
}))
vi.mock('../../../remote/adapters/hostAdapterFor.ts', () => {
  const client = {
    ...host,
    environment: async () => ({ capabilities: { sessionImport: { versions: [1] } } }),
    projectCommand: async () => ({ project: { id: 'shop' } }),
  }
  const withClient = (work: (given: typeof client) => unknown) => work(client)
  return { hostAdapterForConnection: () => ({ withClient, refreshCatalog: () => undefined }) }
})
// `void` drops the mock that `mockReset` returns, because Vitest would call a function returned
// from `beforeEach` as a cleanup.
beforeEach(() => void host.sendThreadCommand.mockReset())

const session = (path: string, cwdExists = true): ImportableSession => ({
  id: path,
  path,
  providerSessionId: path,
  agentKind: 'codex',
  model: 'big',
  cwd: '/shop',
  cwdExists,
  preview: '',
  updatedAt: '',
})

it('counts a repeated import as successful if the host has already stored the thread', async () => {
  const sessions = [session('lost')]
  host.sendThreadCommand
    .mockRejectedValueOnce(outcomeUncertainError())
    .mockRejectedValueOnce(new RemoteRequestError('Exists', 409, 'thread_already_exists'))
  // The uncertain failure counts as failed but reserves the thread id. The second call sends that
  // id again, so `thread_already_exists` proves that the first attempt arrived.
  expect(await importSessions({ sessions })).toEqual({ imported: 0, failed: 1 })
  expect(await importSessions({ sessions })).toEqual({ imported: 1, failed: 0 })
  expect(new Set(host.sendThreadCommand.mock.calls.map(([{ threadId }]) => threadId)).size).toBe(1)
})

it("doesn't import a session again while its import is running", async () => {
  const sessions = [session('twice')]
  const counts = await Promise.all([importSessions({ sessions }), importSessions({ sessions })])
  // The second call waits for the first one's import and then skips the session, which counts as
  // neither imported nor failed.
  expect(counts).toEqual([
    { imported: 1, failed: 0 },
    { imported: 0, failed: 0 },
  ])
  expect(host.sendThreadCommand).toHaveBeenCalledOnce()
})

it('continues the import after a session that has neither a folder nor a project', async () => {
  expect(await importSessions({ sessions: [session('homeless', false), session('fine')] })).toEqual({
    imported: 1,
    failed: 1,
  })
})
