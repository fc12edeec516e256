/*
 * Drives the launch, rename, delete, shell and pane actions of a desktop window against the host
 * that `openRecoveryWorld` starts, and compares what the client shows with what the host stores.
 * The tests share one world, so threads left by one test are still there in the next. Client and
 * host reach the same state with a delay, which is why most effects are polled. Store and action
 * modules are imported inside the tests, once the world is open.
 */
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { PRACTICE_AGENT_KIND } from '../../../host/agents/practiceAgent.ts'
import { openRecoveryWorld, type RecoveryWorld } from '../testing/openRecoveryWorld.ts'
import { managedRootCatalogStatus } from './managedRootStatus.ts'

let world: RecoveryWorld
beforeAll(async () => {
  world = await openRecoveryWorld('desktop')
  // The first test looks up the world's project in the store and assumes that it is there, so the
  // first page must have been applied before any test starts.
  await vi.waitUntil(() => managedRootCatalogStatus().status === 'ready')
})
afterAll(() => world.close())

it('launches, renames and deletes a thread on the managed host', async () => {
  const { useAppStore } = await import('../../state/app/store.ts')
  const { launchClientSubmission } = await import('../../threads/actions/launch/launchClientSubmission.ts')
  const { renameThreadCommand } = await import('../../threads/actions/catalog/threadCommands.ts')
  const { deleteThreadAndWait } = await import('../../threads/actions/removal/deleteThreadCommand.ts')
  const { callHost } = await import('../../runtime/bridge.ts')
  const { seenNow } = await import('../../runtime/connections/seenNow.ts')
  // Keeps a mark from before the thread existed. The first deletion below passes it and must be
  // refused.
  const seenBefore = seenNow()
  const project = useAppStore.getState().projects.find(({ id }) => id === world.projectId)!
  // The prompt itself scripts the practice agent's answer, so the test can wait for exactly
  // `Hello.` in an assistant message.
  const prompt = 'script [{"say":"Hello."}]'
  await launchClientSubmission(project, {
    agentKind: PRACTICE_AGENT_KIND,
    config: { model: 'quick' },
    prompt,
    segments: [{ kind: 'text', content: prompt }],
    presentationMode: 'gui',
  })
  // Reads the store on every call, so the deletions below get the row as it is after the rename,
  // not the one from the launch.
  const thread = () => useAppStore.getState().threads[0]!
  const { id: threadId } = thread()
  world.client.toggleThread(threadId)
  await expect.poll(() => world.client.items(threadId).join()).toMatch(/assistant_message.*Hello\./)
  expect(await callHost('getThreadSnapshots')).toMatchObject([{ threadId }])

  const data = new Uint8Array([1, 2, 3])
  // The host returns a path on its own disk. The test can read that file directly, because both
  // run on the same machine.
  const path = await callHost('saveClipboardImage', { threadId, extension: 'png', data })
  expect([...(await readFile(path))]).toEqual([1, 2, 3])
  renameThreadCommand(threadId, 'Renamed')
  // The rename isn't awaited and shows in the client first, so only the host's rows prove that the
  // command arrived.
  await expect.poll(async () => (await world.hostRows()).join()).toContain('Renamed')

  // A deletion based on an outdated view fails with `overtaken` and must leave the thread in
  // place. The same call with a current mark then succeeds.
  await expect(deleteThreadAndWait(thread(), seenBefore)).rejects.toMatchObject({ code: 'overtaken' })
  await deleteThreadAndWait(thread(), seenNow())
  await expect.poll(world.client.rows).toEqual([])
  expect(await world.hostRows()).toEqual([])
})

it('runs git and shells for local folders on the managed host', async () => {
  const { callHost } = await import('../../runtime/bridge.ts')
  const projectLocation = { kind: 'posix', path: world.folder } as const
  expect(await callHost('getGitStatus', { projectLocation })).toMatchObject({ isRepo: false })
  vi.stubEnv('HOME', world.folder) // Skips the developer's shell start-up files, which can be slow.
  await callHost('startShell', { shellId: 'shell:one', projectLocation })
  // Terminal calls take the shell's id in the field for a thread id.
  await callHost('writeTerminal', { threadId: 'shell:one', data: 'echo 42 > answer\n' })
  // Until the shell has run the command, the file doesn't exist and reading it rejects. The poll
  // treats that as a failed attempt and tries again.
  await expect.poll(() => readFile(`${world.folder}/answer`, 'utf8')).toBe('42\n')
  await callHost('closeThread', { threadId: 'shell:one' })
})

it('closes panes whose thread or project the managed host no longer has', async () => {
  const { useAppStore } = await import('../../state/app/store.ts')
  const { createDraftPaneId } = await import('../../state/drafts/draftPaneId.ts')
  const { shownPanes } = await import('../../state/view/viewPanes.ts')
  const { watchGonePanes } = await import('../../state/hydration/watchGonePanes.ts')
  const threadId = randomUUID()
  // Creates the thread through the host's own client, so the window can learn of it only from the
  // host.
  await world.host.client.post(`/api/threads/${threadId}/command`, {
    kind: 'create',
    title: 'Kept',
    projectId: world.projectId,
    agentKind: PRACTICE_AGENT_KIND,
    config: { model: 'quick' },
  })
  const kept = [threadId, createDraftPaneId(world.projectId)]
  const gone = [randomUUID(), createDraftPaneId(randomUUID())]
  // The panes are set without waiting for the new thread to reach the client's list. Its pane must
  // stay open nevertheless, while the panes with random ids, which the host never had, must close.
  useAppStore.setState({ view: { kind: 'thread', panes: [...gone, ...kept] } })
  const stop = watchGonePanes()
  await expect.poll(() => shownPanes(useAppStore.getState().view)).toEqual(kept)
  stop()
})

it('keeps a new thread that the managed host has not created yet, even if no pane shows it', async () => {
  const { useAppStore } = await import('../../state/app/store.ts')
  const { launchThread } = await import('../../threads/actions/launch/launchThread.ts')
  const { projectId, host, client, folder } = world
  const agent = { agentKind: PRACTICE_AGENT_KIND, config: { model: 'quick' } }
  const row = { ...agent, projectId, title: 'Asked', presentationMode: 'gui', focus: false } as const
  // Adds the thread to this window's store only. With `focus: false` no pane shows it, so a
  // visible pane can't be what keeps it.
  const thread = useAppStore.getState().createThread(row)
  const deleted = randomUUID()
  const command = (body: object) => host.client.post(`/api/threads/${deleted}/command`, body)
  await command({ kind: 'create', title: 'Short', projectId, ...agent })
  // Adding and then deleting a second thread makes the client follow two changes of the host's
  // list while that list still lacks the first thread. Without protection, the first thread would
  // be gone by the end.
  await expect.poll(() => client.rows().join()).toContain(deleted)
  await command({ kind: 'delete' })
  await expect.poll(() => client.rows().join()).not.toContain(deleted)

  expect(client.rows().join()).toContain(thread.id)
  const projectLocation = { kind: 'posix', path: folder } as const
  await launchThread({ thread, projectLocation, prompt: 'hello', initialSize: { cols: 80, rows: 24 } })
  expect((await world.hostRows()).join()).toContain(thread.id)
})

it('reports that projects and threads failed to load, and loads them when the user retries', async () => {
  const { retryManagedRootCatalog } = await import('./managedRoot.ts')
  // The proxy goes down before the sockets are cut. In the opposite order, the client could
  // reconnect at once and never report a failure.
  world.proxy.isDown = true
  world.proxy.cutSockets()
  await expect.poll(managedRootCatalogStatus).toMatchObject({ status: 'failed', retrying: false })
  world.proxy.isDown = false
  retryManagedRootCatalog()
  // Compares the whole status, so a message left over from the failure would make this fail.
  await expect.poll(managedRootCatalogStatus).toEqual({ status: 'ready' })
})
