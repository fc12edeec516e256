import { expect, it } from 'vitest'
import type { Project, ProjectScripts } from '../../renderer/contracts/records/projects/project.ts'
import { normalizeScheduleAutomation } from '../../renderer/contracts/records/automation/schedule.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { hostForFolders, testFolder } from '../git/testRepository.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'

const { host } = hostForFolders()

it("merges an edit of a project's scripts with changes that others made meanwhile", async () => {
  const run = async (command: object) =>
    (await host().client.post<{ project: Project }>('/api/projects/command', command)).project
  const { id: projectId } = await run({ kind: 'add-existing', path: testFolder().path })
  const edit = (scripts: ProjectScripts, scriptsBefore: ProjectScripts) =>
    run({ kind: 'update', projectId, patch: { scripts }, scriptsBefore })
  const action = (id: string, command = 'make') => ({ id, name: id, command })

  const before = { setupScript: 'npm ci', actions: [action('build')] }
  await edit(before, {})
  await edit({ ...before, actions: [action('build', 'make all'), action('test')] }, before)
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
