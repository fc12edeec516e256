import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import {
  normalizeScheduleAutomation,
  type ScheduleRun,
} from '../../renderer/contracts/records/automation/schedule.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { testFolder, testRepository } from '../git/testRepository.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { distrustFolder } from '../testing/trustFolders.ts'

/** Opens a project whose files nobody trusts yet, beside an agent that notes where it starts. */
async function openStranger() {
  const [bin, stranger] = [testFolder().path, testRepository({ '.mcp.json': '{}' })]
  const log = join(bin, 'log')
  writeFileSync(join(bin, 'gemini'), `#!/bin/sh\npwd >> '${log}'\nsleep 1\n`, { mode: 0o755 })
  distrustFolder(stranger.path)
  const host = await startTestHost({ agentPath: bin })
  onTestFinished(() => host.stop())
  const { client } = host
  const command = { kind: 'add-existing', path: stranger.path }
  const { project } = await client.post<{ project: Project }>('/api/projects/command', command)
  const run = (threadId: string, more: object) =>
    client.post(`/api/threads/${threadId}/command`, {
      projectId: project.id,
      agentKind: 'gemini',
      config: { model: 'x' },
      title: threadId,
      prompt: '',
      ...more,
    })
  const ran = () => (existsSync(log) ? readFileSync(log, 'utf8').includes(stranger.path) : false)
  const threads = async () => (await client.get<{ threads: Thread[] }>('/api/snapshot')).threads
  const newTask = {
    name: 'Nightly',
    prompt: 'Hi',
    agentKind: 'gemini',
    projectId: project.id,
    config: { model: 'x' },
    recurrence: { kind: 'interval', every: 1, unit: 'days' },
    automation: normalizeScheduleAutomation(undefined),
    enabled: true,
  }
  return { host, client, project, run, ran, threads, newTask }
}

const REFUSED = { code: 'folder_not_trusted' }

it('refuses messages and starts no agent in an untrusted folder until the user trusts it', async () => {
  const { client, project, run, ran, threads, newTask } = await openStranger()
  const { location: projectLocation } = project
  await client.call('prewarmAgent', { projectLocation, agentKind: 'gemini' })
  await run('opened', { kind: 'start' })
  const opened = { threadId: 'opened', agentKind: 'gemini', prompt: '', initialSize: { cols: 80, rows: 24 } }
  await client.call('ensureThreadRunning', { ...opened, projectLocation, config: { model: 'x' } })
  await expect(run('written', { kind: 'start', prompt: 'Hi' })).rejects.toMatchObject(REFUSED)
  const firstMessage = { prompt: 'Hi' }
  await expect(run('first', { kind: 'create', firstMessage })).rejects.toMatchObject(REFUSED)
  const inTerminal = run('terminal', { kind: 'start', presentationMode: 'terminal' })
  await expect(inTerminal).rejects.toMatchObject(REFUSED)
  const schedule = client.post('/api/schedules/command', { kind: 'create', task: newTask })
  await expect(schedule).rejects.toMatchObject(REFUSED)
  expect((await threads()).map(({ id }) => id)).toEqual(['opened'])
  expect(ran()).toBe(false)

  await client.call('trustFolder', { projectLocation })
  await run('written', { kind: 'start', prompt: 'Hi' })
  await expect.poll(ran).toBe(true)
})

it('asks the user before a scheduled run starts in a folder that is no longer trusted', async () => {
  const { host, client, project, ran, threads, newTask } = await openStranger()
  const { location: projectLocation } = project
  const socket = await client.connect()
  await client.call('trustFolder', { projectLocation })
  const recurrence = { kind: 'once', runAt: new Date(Date.now() + 2000).toISOString() }
  await client.post('/api/schedules/command', { kind: 'create', task: { ...newTask, recurrence } })
  distrustFolder(locationHostPath(projectLocation))
  const runs = async () =>
    (await client.get<{ runs: ScheduleRun[] }>('/api/schedules/inbox?filter=all')).runs.map(
      ({ result }) => result?.stopReason,
    )
  await expect.poll(runs).toEqual(['trust-required'])
  const notified = () =>
    socket.frames.flatMap((frame) => {
      const event = frame.type === 'event' ? (frame.event as Record<string, unknown>) : {}
      return event.type === 'remote-user-notification' ? [event.outcome] : []
    })
  await expect.poll(notified).toEqual(['needs_reply'])
  const [thread] = await threads()
  expect(thread).toMatchObject({ attention: 'needs_reply', title: 'Nightly' })
  const { runtimeItems } = await client.get<ThreadSnapshot>(`/api/threads/${thread!.id}/history`)
  expect(runtimeItems[0]?.payload).toMatchObject({ isUnsent: true })
  await host.restart()
  expect(await threads()).toMatchObject([{ attention: 'needs_reply' }])
  expect(ran()).toBe(false)
})
