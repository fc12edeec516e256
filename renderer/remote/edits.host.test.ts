/*
 * Sends edits from the app's client to a running test host over a connection that fails on demand,
 * and compares what the app store shows with what the host has stored. `trouble` makes
 * `unreliableFetch` refuse a command or lose its answer, and spies on the global `fetch` lose
 * single requests. All tests share one host and one client, so each starts from what the previous
 * one left, while `beforeEach` clears the failures and spies.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestHost, type TestHost } from '../../host/testing/startTestHost.ts'
import type { HostSnapshot } from '../contracts/records/hosts/catalogPages.ts'
import { locationHostPath } from '../contracts/records/projects/location.ts'
import type { HostFetch } from '../runtime/client/core.ts'
import { startBrowserClient } from './testing/startBrowserClient.ts'

/** Makes commands of a certain kind fail on their way to the host. */
const trouble: { refused?: string; answerLost?: string } = {}
/**
 * Lists the kinds of commands whose answers got through to the client, so that a test can wait for
 * a repeated command to finish.
 */
let answered: string[] = []

const unreliableFetch: HostFetch = async (url, { method, headers, body, signal }) => {
  // The kind is read from the raw text of the body. Requests without one, such as a GET, match
  // nothing and pass through unchanged.
  const kind = /"kind":"([\w-]+)"/.exec(String(body))?.[1]
  if (kind && kind === trouble.refused) {
    return Response.json({ error: { code: 'thread_busy', message: 'This thread is busy.' } }, { status: 409 })
  }
  const answer = await fetch(url, { method, headers, body: body as string, signal: signal ?? null })
  // The host has already answered at this point, so it may have carried out the command. The
  // sender can't tell this from a command that never arrived.
  if (kind && kind === trouble.answerLost) throw new TypeError('connection lost')
  if (kind && url.endsWith('/command')) answered.push(kind)
  return answer
}

let host: TestHost
let threadId: string

/**
 * Imports the app's modules only when called. Static imports would load them before
 * `startBrowserClient` has run.
 */
async function loadClient() {
  const [{ useAppStore }, { useRemoteServersStore }, { toast }, commands] = await Promise.all([
    import('../state/app/store.ts'),
    import('./servers/store.ts'),
    import('../frame/toast/toast.ts'),
    import('../threads/actions/catalog/threadCommands.ts'),
  ])
  return { useAppStore, useRemoteServersStore, toast, ...commands }
}
let client: Awaited<ReturnType<typeof loadClient>>

const shown = () => client.useAppStore.getState().threads.find(({ id }) => id === threadId)
/**
 * Asks the host through its own client, so neither the app store nor `trouble` affects the result.
 */
const onHost = async () => (await host.client.get<HostSnapshot>('/api/snapshot')).threads[0]

beforeAll(async () => {
  host = await startTestHost()
  await startBrowserClient()
  client = await loadClient()
  const { RemoteHostClient } = await import('../runtime/client/remoteHostClient.ts')
  const { rehydrate, setClientFactory, pairServer } = client.useRemoteServersStore.getState()
  // Set this before pairing, so that clients built from then on send through `unreliableFetch`.
  setClientFactory((endpoint, token) => new RemoteHostClient(endpoint, token, unreliableFetch))
  const { project } = await host.client.post<{ project: { id: string } }>('/api/projects/command', {
    kind: 'add-existing',
    path: host.dataDir,
  })
  await host.client.post(`/api/threads/${randomUUID()}/command`, {
    kind: 'create',
    projectId: project.id,
    agentKind: 'acp-generic:practice',
    config: { model: 'quick' },
    title: 'Old',
  })
  await rehydrate()
  await pairServer({ endpoint: host.address, token: host.pairingLink() })
  // Reading the thread without a wait relies on `pairServer` having filled the store when it
  // resolves. That's why the thread is created on the host before pairing.
  threadId = client.useAppStore.getState().threads[0]!.id
})
afterAll(() => host.stop())

beforeEach(() => {
  delete trouble.refused
  delete trouble.answerLost
  vi.restoreAllMocks()
  vi.spyOn(client.toast, 'danger')
  vi.spyOn(client.toast, 'warning')
})

it('reverts only the edit that the host refuses, and shows the reason', async () => {
  trouble.refused = 'set-starred'
  client.toggleThreadStarCommand(threadId)
  client.renameThreadCommand(threadId, 'New')
  // Both edits show at once, before the host has answered either of them.
  expect(shown()).toMatchObject({ starred: true, title: 'New' })
  // Only the star falls back. Restoring an earlier copy of the whole thread would also bring back
  // the title 'Old'.
  await expect.poll(() => shown()).toMatchObject({ starred: false, title: 'New' })
  expect(vi.mocked(client.toast.danger).mock.calls.map(([text]) => text)).toEqual(['This thread is busy.'])
  await expect.poll(onHost).toMatchObject({ starred: false, title: 'New' })
})

it('repeats an edit until the host has it, and applies it only once', async () => {
  trouble.answerLost = 'rename'
  client.renameThreadCommand(threadId, 'Arrived')
  await expect.poll(onHost).toMatchObject({ title: 'Arrived' })
  // Another client changes the title before the edit is sent again.
  await host.client.post(`/api/threads/${(await onHost())!.id}/command`, { kind: 'rename', title: 'Newer' })
  // Forget the commands of the steps before, so that a 'rename' in the list can only be the
  // repeated one.
  answered = []
  delete trouble.answerLost
  await expect.poll(() => answered).toEqual(['rename'])
  // The repeat was answered but changed nothing. Had the host applied it again, the title would be
  // 'Arrived'.
  expect(await onHost()).toMatchObject({ title: 'Newer' })

  // The connection fails when this edit is sent for the first time, so it only arrives on the second attempt.
  const { fetch } = globalThis
  let lost = 0
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    // Only the first request that contains the new title fails, and it fails before it is sent.
    // Unlike above, the host hasn't seen the edit when it is repeated.
    if (JSON.stringify(request).includes('Lost') && ++lost === 1) throw new TypeError('connection lost')
    return fetch(...request)
  })
  client.renameThreadCommand(threadId, 'Lost')
  await expect.poll(onHost).toMatchObject({ title: 'Lost' })
  expect(shown()!.title).toBe('Lost')
  expect(client.toast.danger).not.toHaveBeenCalled()
  expect(client.toast.warning).not.toHaveBeenCalled()
})

it.each(['never reached the host', 'succeeded, but its response was lost'])(
  'removes a project even if the first command %s',
  async (loss) => {
    const { removeProjectCommand } = await import('../threads/actions/projects/removeProjectCommand.tsx')
    const { useAskedQuestion } = await import('../frame/controls/askToConfirm.ts')
    const isHome = ({ id }: { id: string }) => id.endsWith('home__')
    const projects = () => client.useAppStore.getState().projects.filter((project) => !isHome(project))
    const path = mkdtempSync(join(host.dataDir, 'project-'))
    await host.client.post('/api/projects/command', { kind: 'add-existing', path })
    const added = () => projects().find(({ location }) => locationHostPath(location) === path)
    // The project was added directly on the host, so reconnect and wait until the app store lists
    // it too.
    await client.useRemoteServersStore.getState().connectAll({ forceTransportReconnect: true })
    await expect.poll(added).toBeDefined()

    let hasBeenLost = false
    // Keep the real function before the spy replaces it. Calling `globalThis.fetch` inside the
    // mock would run the mock again.
    const { fetch } = globalThis
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      // The body is itself JSON text, so stringifying the request puts a backslash before its
      // quotes. The pattern accepts any number of them, including none.
      const isRemoval = /"kind\\*":\\*"remove/.test(JSON.stringify(request))
      if (!isRemoval || hasBeenLost) return fetch(...request)
      hasBeenLost = true
      // In this case the host handles the removal before the error is thrown, so the repeated
      // command names a project that may already be gone.
      if (loss !== 'never reached the host') await fetch(...request)
      throw new TypeError('connection lost')
    })
    // Don't await this yet. It waits for the user's answer, which is only given below.
    const removal = removeProjectCommand(added()!)
    await expect.poll(() => useAskedQuestion.getState().asked).not.toBeNull()
    useAskedQuestion.getState().asked!.answer(true)
    await removal
    // Without this check, the test would also pass if no request had failed.
    expect(hasBeenLost).toBe(true)
    expect(added()).toBeUndefined()
    const { projects: left } = await host.client.get<HostSnapshot>('/api/snapshot')
    expect(left.map(({ location }) => locationHostPath(location))).not.toContain(path)
  },
)
