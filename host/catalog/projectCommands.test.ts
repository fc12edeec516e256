/*
 * Tests how projects are edited and removed, partly through a running host and partly on a bare
 * in-memory store. The first two tests send commands over HTTP, so they cover the whole path from
 * request to stored project. The last one calls the two steps of a removal itself, because it has
 * to slip a new thread in between them.
 */
import { expect, it } from 'vitest'
import type { Project, ProjectScripts } from '../../renderer/contracts/records/projects/project.ts'
import { normalizeScheduleAutomation } from '../../renderer/contracts/records/automation/schedule.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { createEventHub } from '../events/eventHub.ts'
import { hostForFolders, testFolder } from '../git/testRepository.ts'
import { createThreadStateStore } from '../history/threadStateStore.ts'
import type { HostContext } from '../hostContext.ts'
import { createHostSignals } from '../hostSignals.ts'
import { createCatalog } from '../store/catalog.ts'
import { openStore } from '../store/openStore.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { newThread } from '../threads/newThread.ts'
import { applyProjectCommand, removeThreadsOfProject } from './projectCommands.ts'

const { host } = hostForFolders()

it("merges an edit of a project's scripts with changes that others made meanwhile", async () => {
  const run = async (command: object) =>
    (await host().client.post<{ project: Project }>('/api/projects/command', command)).project
  // The folder is new to the host, so this creates a project without scripts.
  const { id: projectId } = await run({ kind: 'add-existing', path: testFolder().path })
  const edit = (scripts: ProjectScripts, scriptsBefore: ProjectScripts) =>
    run({ kind: 'update', projectId, patch: { scripts }, scriptsBefore })
  const action = (id: string, command = 'make') => ({ id, name: id, command })

  const before = { setupScript: 'npm ci', actions: [action('build')] }
  // An empty `scriptsBefore` still counts as given, so this edit is merged too, with missing
  // actions read as an empty list.
  await edit(before, {})
  await edit({ ...before, actions: [action('build', 'make all'), action('test')] }, before)
  // This edit also starts from `before`, so it knows neither `make all` nor `test`. Its `build`
  // equals the one in `before`, which means that it didn't change it, and the stored `make all`
  // stays. Only the new setup script and `lint` are applied.
  const { scripts } = await edit(
    { setupScript: 'pnpm i', actions: [action('build'), action('lint')] },
    before,
  )
  expect(scripts).toEqual({
    setupScript: 'pnpm i',
    actions: [action('build', 'make all'), action('test'), action('lint')],
  })
})

it('lists the threads, queued messages and schedules that end when a project is removed', async () => {
  const { client } = host()
  const { location } = testFolder()
  const { project } = await client.post<{ project: Project }>('/api/projects/command', {
    kind: 'add-existing',
    path: location.path,
  })
  const projectId = project.id
  // The long wait keeps the agent at work, so the follow-up has to queue and the thread is listed
  // as both working and waiting.
  const { threadId } = await driveThread(client, script({ wait: 60_000 }), { projectId, title: 'Busy' })
  const followUp = { threadId, prompt: 'And then?', config }
  await client.call('queueThreadFollowUp', followUp)
  const task = {
    prompt: 'Look',
    agentKind: PRACTICE_AGENT_KIND,
    config,
    recurrence: { kind: 'interval', every: 1, unit: 'days' },
    automation: normalizeScheduleAutomation(undefined),
    enabled: true,
  }
  const heartbeat = normalizeScheduleAutomation({ mode: { kind: 'heartbeat', targetThreadId: threadId } })
  // `Heartbeat` belongs to no project, but is listed because its target thread does. `Elsewhere`
  // has no tie to the project, and `Switched off` wouldn't run anyway.
  for (const more of [
    { name: 'Nightly', projectId },
    { name: 'Heartbeat', projectId: null, automation: heartbeat },
    { name: 'Elsewhere', projectId: null },
    { name: 'Switched off', projectId, enabled: false },
  ])
    await client.post('/api/schedules/command', { kind: 'create', task: { ...task, ...more } })
  expect(await client.call('listWorkOfProject', { projectId })).toEqual({
    working: ['Busy'],
    waiting: ['Busy'],
    schedules: ['Nightly', 'Heartbeat'],
  })
  await client.post('/api/projects/command', { kind: 'remove', projectId })
})

it("doesn't remove a project if a thread was started in it meanwhile", async () => {
  const store = openStore(':memory:')
  const [catalog, events] = [createCatalog(store), createEventHub()]
  // Only what a removal uses is filled in. The cast hides the rest from the type checker, so
  // reading another property gives undefined.
  const context = { store, catalog, events, signals: createHostSignals() } as unknown as HostContext
  const { location } = testFolder()
  catalog.saveProject({ id: 'shop', name: 'Shop', location, createdAt: new Date().toISOString() })
  const { epoch } = events
  const command = { kind: 'remove' as const, projectId: 'shop', asSeen: { epoch, seq: 1 } }
  // The project has no threads yet, so this step finds nothing to refuse.
  await removeThreadsOfProject(context, command)
  const entry = { id: 'new', projectId: 'shop', title: 'New', agentKind: 'any', config }
  catalog.saveThread(newThread(entry, {}))
  // Sequence 2 is later than the 1 that the client has seen, so the second step must refuse.
  createThreadStateStore(store).write('new', { writtenAt: { epoch, seq: 2 } })
  expect(() => applyProjectCommand(context, command)).toThrow(/in the meantime/)
  expect(catalog.threadsOf('shop')).toHaveLength(1)
})
