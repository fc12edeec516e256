/*
 * Drives schedules through the HTTP API of a real host, with a practice agent whose prompt says
 * what it should do. Most tests share the one host from `beforeAll`, create a schedule with
 * `create`, start a run and poll until that run has a result. Then they compare the run, its
 * schedule and the conversation in its thread. Because the host is shared, tests find their own
 * records by ID or by search, and put changed settings back. Tests that restart or kill a host
 * start their own.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { installStandInAgent } from '../../e2e/world/standInAgent.ts'
import {
  AutomationsSnapshotSchema,
  normalizeScheduleAutomation,
  type Schedule,
  type ScheduleRun,
  type ScheduleTask,
} from '../../renderer/contracts/records/automation/schedule.ts'
import type { ProfileCoreStats } from '../../renderer/contracts/records/usage/profile.ts'

import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { openStore } from '../store/openStore.ts'
import { clearFolder } from '../testing/clearFolder.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { readConversation } from '../testing/readHistory.ts'
import { addProject, startConversation } from '../testing/startConversation.ts'
import { startHostProcess } from '../testing/startHostProcess.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import { createTestClient, type TestClient } from '../testing/testClient.ts'

const COMMAND = '/api/schedules/command'
const folder = mkdtempSync(join(tmpdir(), 'quorvane-schedules-'))
/**
 * With `bypass`, the agent edits files and runs commands without asking. With the plain config of
 * `taskOf`, the prompt "run echo hello" ends a run with `approval-required` instead.
 */
const trusted = { model: 'quick', approvalPolicy: 'bypass' }
let host: TestHost
let projectId: string

beforeAll(async () => {
  const [bin, project] = [join(folder, 'bin'), join(folder, 'project')]
  for (const path of [bin, project]) mkdirSync(path)
  writeFileSync(join(project, 'notes.txt'), 'One\n')
  // The text before the JSON makes the host find the verdict inside prose. The confidence of 0.9
  // lies between the thresholds 0.8 and 1 that the test of the stop condition uses, so the same
  // reply passes one and misses the other.
  const says = 'Well: {"met": true, "reason": "All green.", "confidence": 0.9}'
  installStandInAgent({ bin }, 'opencode', { models: { one: 'One' }, says })
  host = await startTestHost({ agentPath: bin })
  projectId = await addProject(host.client, project)
})
afterAll(async () => {
  // The host goes first, because its agents may still be working in the folders that are cleared
  // next.
  await host.stop()
  clearFolder(folder)
})

/**
 * A complete task that needs no project and no permission. It is due only once a day, so the runs
 * in these tests come from an explicit `run` command, unless a test sets another recurrence.
 */
const taskOf = (fields: Partial<ScheduleTask>): ScheduleTask => ({
  name: 'Check',
  prompt: script({ say: 'Fine.' }),
  agentKind: PRACTICE_AGENT_KIND,
  projectId: null,
  config: { model: 'quick' },
  recurrence: { kind: 'interval', every: 1, unit: 'days' },
  automation: normalizeScheduleAutomation(undefined),
  enabled: true,
  ...fields,
})
/**
 * `more` is spread last, so it can add settings such as a completion policy to the heartbeat mode.
 */
const heartbeat = (targetThreadId: string, more = {}) =>
  normalizeScheduleAutomation({ mode: { kind: 'heartbeat', targetThreadId }, ...more })

/**
 * Creates a schedule and returns functions bound to its ID and client. The default client is
 * looked up at each call, so it is the one of the host that `beforeAll` has started.
 */
async function create(fields: Partial<ScheduleTask>, client: TestClient = host.client) {
  const { id, nextRunAt } = (
    await client.post<{ schedule: Schedule }>(COMMAND, { kind: 'create', task: taskOf(fields) })
  ).schedule
  // The newest run comes first, which is why the tests read index 0.
  const runs = async () => (await client.get<{ runs: ScheduleRun[] }>(`/api/schedules/runs?id=${id}`)).runs
  const start = () => client.post<{ schedule: Schedule }>(COMMAND, { kind: 'run', id })
  // Waits until the newest run has a result, which is also the case when it waits for the user or
  // for a retry. `run` relies on the new run being listed once `start` resolves; otherwise an
  // older result would end the wait too early.
  async function ended() {
    await expect.poll(async () => (await runs())[0]?.result).toBeDefined()
    return (await runs())[0]!
  }
  return { id, nextRunAt, runs, start, ended, run: () => start().then(ended) }
}

const statusOf = async (threadId: string | undefined) =>
  (await host.client.get<{ thread: { status: string } }>(`/api/threads/${threadId}/history`)).thread.status

it('runs on time, and adds the result to the inbox', async () => {
  const fields = {
    name: 'Notes',
    projectId,
    prompt: 'edit notes.txt',
    config: trusted,
    automation: normalizeScheduleAutomation({ misfirePolicy: 'coalesce' }),
  }
  const prompts = async () =>
    (
      await host.client.post<ProfileCoreStats>('/api/profile/core-stats', {
        utcOffsetMinutes: 0,
        window: 'all',
      })
    ).totals.totalPrompts
  // Counted before the schedule exists, so that a run which starts early can't slip into the first
  // count.
  const promptsBefore = await prompts()
  const createSoon = () =>
    create({ ...fields, recurrence: { kind: 'once', runAt: new Date(Date.now() + 1000).toISOString() } })
  let schedule = await createSoon()
  // On a busy machine, the planned time may have passed before the host gets the request, so try again.
  while (!schedule.nextRunAt) schedule = await createSoon()
  // Nothing calls `start` here: the run has to come from the planned time itself.
  const run = await schedule.ended()
  // Both times are ISO timestamps of the same form, so comparing them as text compares the times.
  expect(run.startedAt >= schedule.nextRunAt).toBe(true)
  // The run doesn't count as a prompt of the user.
  expect(await prompts()).toBe(promptsBefore)
  expect(run).toMatchObject({
    status: 'succeeded',
    result: { unread: true, changedFiles: ['notes.txt'], summary: expect.stringMatching(/^Done/) },
  })
  // Parsing with the contract's schema also checks that the answer has the shape that clients
  // expect. The search for "notes" leaves out the runs of other schedules on the shared host.
  const snapshot = AutomationsSnapshotSchema.parse(
    await host.client.get('/api/automations?filter=unread&search=notes'),
  )
  expect(snapshot.runs).toEqual([run])
  // If the loop above needed several attempts, there are several schedules with this name. The
  // last one is the one that ran, and a `once` schedule has no next time after that.
  expect(snapshot.schedules.at(-1)).toMatchObject({ lastStatus: 'succeeded', nextRunAt: null })
})

// Each row has a prompt, the status of the run and its stop reason. Missing credit, a lost
// connection, an expired login and a crash lead to a retry. A failure with an unknown text or a
// refusal doesn't.
it.each([
  ['run echo hello', 'interrupted', 'approval-required'],
  ['question', 'interrupted', 'reply-required'],
  [script({ fail: 'No credit' }), 'failed', 'retry-pending'],
  [script({ say: 'API Error: No network' }, { fail: 'API Error: No network' }), 'failed', 'retry-pending'],
  [script({ say: 'API Error: 401 Token has expired' }, { signIn: true }), 'failed', 'retry-pending'],
  [script({ crash: 1 }), 'failed', 'retry-pending'],
  [script({ say: 'Well.' }, { fail: 'Broken' }), 'failed', 'none'],
  [script({ stop: 'refusal' }), 'failed', 'none'],
])(
  'a run of the practice agent with the prompt "%s" ends as %s (stop reason: %s)',
  async (prompt, status, stopReason) => {
    const schedule = await create({ prompt })
    const run = await schedule.run()
    // The word "none" only keeps the test titles readable. The result itself then has no stop
    // reason.
    const expected = stopReason === 'none' ? undefined : stopReason
    expect([run.status, run.result?.stopReason]).toEqual([status, expected])
    // The schedule shows the time of the retry, which is long before the next regular run.
    const { schedules } = await host.client.get<{ schedules: Schedule[] }>('/api/schedules')
    const { retryAt, nextRunAt } = schedules.find(({ id }) => id === schedule.id)!
    // `retryAt` is only set while a run waits for its retry, so in the other rows the left side is
    // false.
    expect(retryAt !== undefined && retryAt < nextRunAt!).toBe(stopReason === 'retry-pending')
  },
)

// The question already gives the run the result `interrupted`. The answer then has to change that
// same run, not add a new one.
it("marks a run as succeeded once its agent has finished after the user's answer", async () => {
  const schedule = await create({ prompt: 'run echo hello' })
  const { threadId } = await schedule.run()
  const { runtimeItems } = await host.client.get<ThreadSnapshot>(`/api/threads/${threadId}/history`)
  const { requestId } = runtimeItems.find(({ type }) => type === 'pending_request')!.payload
  const answer = { requestId, method: 'requestPermission', response: { optionId: 'allow' } }
  await host.client.post(`/api/threads/${threadId}/requests/resolve`, answer)
  // Polls, because the agent goes on working after the request with the answer has returned.
  await expect.poll(async () => (await schedule.runs())[0]?.status).toBe('succeeded')
  const { schedules } = await host.client.get<{ schedules: Schedule[] }>('/api/schedules')
  expect(schedules.find(({ id }) => id === schedule.id)?.lastStatus).toBe('succeeded')
})

it.each([
  ['folder was deleted', PRACTICE_AGENT_KIND],
  ['agent was removed', 'claude:gone'],
])('pauses a schedule whose %s', async (_name, agentKind) => {
  // The parent folder also holds other files, so a missing project folder counts as deleted, and
  // not as a disk that isn't mounted.
  const project = mkdtempSync(join(folder, 'lost-'))
  const schedule = await create({ agentKind, projectId: await addProject(host.client, project) })
  // In the second case the folder stays, so that only the missing agent can be the reason for the
  // pause.
  if (agentKind === PRACTICE_AGENT_KIND) rmSync(project, { recursive: true })
  expect(await schedule.run()).toMatchObject({ status: 'failed', result: { pausedSchedule: true } })
})

it('retries a run while the disk of its project is not mounted, but not if the project was deleted', async () => {
  // The project is the only entry of its parent folder, so removing it leaves that parent empty,
  // like the mount point of an absent disk.
  const project = join(mkdtempSync(join(folder, 'disk-')), 'project')
  mkdirSync(project)
  const fields = { projectId: await addProject(host.client, project) }
  // Two schedules for the same project, because the first one is still waiting for its retry when
  // the second case is checked.
  const [schedule, atHome] = [await create(fields), await create(fields)]
  rmSync(project, { recursive: true })
  expect(await schedule.run()).toMatchObject({ status: 'failed', result: { stopReason: 'retry-pending' } })
  // The run above will be retried: outside the home folder, an empty parent folder means that a disk isn't
  // mounted. Inside the home folder, it means that the project was deleted, so the next run pauses its
  // schedule.
  vi.stubEnv('HOME', folder)
  // The stub works on a host that is already running because `startTestHost` runs it in the
  // process of this test.
  expect(await atHome.run()).toMatchObject({ status: 'failed', result: { pausedSchedule: true } })
  // The host is shared, so the later tests need the real home folder again.
  vi.unstubAllEnvs()
})

/**
 * A notice from the agent that it is reconnecting and will try again by itself.
 */
const codex = { error: { message: 'Reconnecting 5/5', willRetry: true } }
const reconnecting = { sessionUpdate: 'session_info_update' as const, _meta: { codex } }
it.each([
  ['connection', [{ updates: [reconnecting] }, { say: 'No network' }, { fail: 'No network' }]],
  ['login', [{ say: 'API Error: 401 Token has expired' }, { signIn: true as const }]],
])('does not pause a schedule whose agent lost its %s during a run', async (_what, lost) => {
  // The same login error led to `retry-pending` in the table above. Here the agent has run a
  // command before the loss, and the run fails without a retry. The trusted config keeps that
  // command from ending the run with a question.
  const { status, result } = await (
    await create({ prompt: script({ run: 'ls' }, ...lost), config: trusted })
  ).run()
  expect([status, result?.stopReason, result?.pausedSchedule]).toEqual(['failed', undefined, undefined])
})

/**
 * Conversation lines start with who wrote them, such as "user: ", "agent: " or "error: ".
 */
const lastWordIn = async (threadId: string | undefined) =>
  (await readConversation(host.client, threadId!)).at(-1)

it('keeps the question of a run open until the next run, and then explains why it was closed', async () => {
  const schedule = await create({ prompt: 'question' })
  const { threadId } = await schedule.run()
  expect(await statusOf(threadId)).toBe('needs_reply')
  // This run asks its own question in a new thread, so `run` returns again without an answer. By
  // then, the question in the first thread must be closed.
  await schedule.run()
  expect(await statusOf(threadId)).toBe('inactive')
  await expect.poll(() => lastWordIn(threadId)).toMatch(/^error: The schedule ran again/)
})

it('marks a result as read when its thread is read, and the other way round', async () => {
  const schedule = await create({})
  const isUnread = async () => (await schedule.runs())[0]?.result?.unread
  const { threadId } = await schedule.run()
  expect(await isUnread()).toBe(true)
  // This is the command with which a client says that the user has read the thread.
  await host.client.post(`/api/threads/${threadId}/command`, { kind: 'acknowledge' })
  expect(await isUnread()).toBe(false)

  await schedule.start()
  // The second run has a thread of its own. As it is listed first, this turns true only when the
  // new run has its result.
  await expect.poll(isUnread).toBe(true)
  const [run] = await schedule.runs()
  const payload = { id: run!.id, unread: false }
  await host.client.post('/api/schedules/runs/command', { kind: 'update-state', payload })
  // A thread is `finished` until the user has seen it, and `idle` afterwards. So marking the
  // result as read has also marked the thread.
  expect(await statusOf(run!.threadId)).toBe('idle')

  // A heartbeat is a schedule that runs in an existing thread. Reading the thread only marks its successful
  // results as read, because the user may have seen just the last result, and not an earlier failure.
  const refused = script({ stop: 'refusal' })
  const automation = heartbeat(threadId!)
  const [fine, failing] = [await create({ automation }), await create({ automation, prompt: refused })]
  await fine.run()
  // The next heartbeat goes to the same thread and would be skipped as `target-busy` if the thread
  // were still working.
  await expect.poll(() => statusOf(threadId)).toBe('finished')
  await failing.run()
  await host.client.post(`/api/threads/${threadId}/command`, { kind: 'acknowledge' })
  const runs = [...(await fine.runs()), ...(await failing.runs())]
  expect(runs.map(({ status, result }) => [status, result?.unread])).toEqual([
    ['succeeded', false],
    ['failed', true],
  ])
})

it('marks the thread of an archived result as done, unless the user has continued the thread', async () => {
  const schedule = await create({})
  const archive = (id: string, archived: boolean) =>
    host.client.post('/api/schedules/runs/command', { kind: 'update-state', payload: { id, archived } })
  const { id, threadId } = await schedule.run()
  const threadNow = async () =>
    (await host.client.get<ThreadSnapshot>(`/api/threads/${threadId}/history`)).thread
  await archive(id, true)
  expect((await threadNow()).done).toBe(true)
  // Taking the result out of the archive undoes `done`, but the thread still counts as unseen: it
  // is `finished`, not `idle`.
  await archive(id, false)
  expect(await threadNow()).toMatchObject({ done: false, status: 'finished' })

  const prompt = script({ say: 'More.' })
  // From here on, the latest message of the user is no longer the one that the run sent, so the
  // thread belongs to the user's conversation.
  await host.client.post(`/api/threads/${threadId}/send`, { prompt, config: { model: 'quick' } })
  await expect.poll(() => lastWordIn(threadId)).toBe('agent: More.')
  await expect.poll(() => statusOf(threadId)).toBe('finished')
  // The result can still be archived, but the thread has to stay where it is.
  await archive(id, true)
  expect((await threadNow()).done).toBe(false)
})

it('stops an unresponsive agent at the time limit or when its schedule is deleted, and says why', async () => {
  // The agent takes the prompt and never answers, so only the host can end these runs.
  const silent = { prompt: script({ silence: true }) }
  const automation = normalizeScheduleAutomation({ maxRuntimeSeconds: 3 })
  const run = await (await create({ ...silent, automation })).run()
  expect(run).toMatchObject({ status: 'failed', result: { stopReason: 'time-limit' } })
  expect(await statusOf(run.threadId)).toBe('inactive')
  expect(await lastWordIn(run.threadId)).toBe('error: The run reached its time limit.')

  const doomed = await create(silent)
  await doomed.start()
  // Deletes the schedule only once the agent is at work, so that there is a turn to stop. The poll
  // also covers the moment in which the run has no thread yet.
  await expect.poll(async () => statusOf((await doomed.runs())[0]?.threadId)).toBe('working')
  await host.client.post(COMMAND, { kind: 'delete', id: doomed.id })
  // The runs of a deleted schedule can still be read by its ID, which is how the test sees the
  // end.
  const stopped = await doomed.ended()
  expect(stopped.status).toBe('cancelled')
  expect(await lastWordIn(stopped.threadId)).toBe('error: The scheduled run was stopped.')
})

it("a schedule in an existing thread uses the thread's permissions, and skips runs while the thread is busy", async () => {
  // The task keeps the plain config of `taskOf`, so a command that runs without a question shows
  // that the permissions came from the thread's `config`. The thread must finish its first turn,
  // or the heartbeat would find it busy.
  const beatIn = async (config: object) => {
    const thread = await driveThread(host.client, script({ say: 'Hi' }), { config })
    await thread.until('finished')
    return create({ prompt: 'run echo hello', automation: heartbeat(thread.threadId) })
  }
  expect(await (await beatIn(trusted)).run()).toMatchObject({ status: 'succeeded' })
  const careful = await beatIn({ model: 'quick' })
  expect(await careful.run()).toMatchObject({ result: { stopReason: 'approval-required' } })
  // The question of the previous run is still open, so the thread is busy and this run never
  // reaches the agent.
  expect(await careful.run()).toMatchObject({ status: 'skipped', result: { stopReason: 'target-busy' } })
})

it("restores a thread's own model after a scheduled run in it, also for a message sent during the run", async () => {
  const thread = await driveThread(host.client, script({ say: 'Hi' }), { config: trusted })
  await thread.until('finished')
  // The command of the scheduled run loops until this file exists, so the test decides when the
  // run may end.
  const gate = join(folder, 'gate')
  const beat = await create({
    prompt: script({ say: 'Beat' }, { run: `until [ -e ${gate} ]; do sleep 0.1; done` }),
    config: { model: 'steady' },
    automation: heartbeat(thread.threadId),
  })
  await beat.start()
  // The agent says this right before it waits at the gate, so from here on the run is surely in
  // progress.
  await expect.poll(thread.lines).toContain('agent: Beat')
  const { config } = (await thread.history()).thread
  expect(config.model).toBe('steady')
  // Sends back the config that the thread shows during the run, as a client would. It contains
  // `steady`, the model of the schedule, but the message must still go out with `quick`, the
  // thread's own model.
  await thread.post('send', { prompt: script({ say: 'Next' }), config })
  // Opens the gate only after the message was sent, so that the message had to wait for the end of
  // the run.
  writeFileSync(gate, '')
  await expect.poll(thread.lines).toContain('agent: Next')
  const { runtimeItems } = await thread.history()
  expect(runtimeItems.findLast(({ type }) => type === 'user_message')?.payload.model).toBe('quick')

  await thread.until('finished')
  // This time no message waits behind the run. The gate is already open, so the command ends at
  // once.
  await beat.run()
  // The model that the agent reports as its current one, and not just the one in the thread's
  // config.
  const agentsModel = async () =>
    (await thread.history()).thread.sessionConfigOptions?.find(({ role }) => role === 'model')?.currentValue
  await expect.poll(agentsModel).toBe('quick')
})

it('adds only one message to a thread in which a scheduled run fails, however often it is retried', async () => {
  // A host of its own, because this test restarts it and edits its database.
  const own = await startTestHost()
  const thread = await driveThread(own.client, script({ say: 'Hi' }))
  await thread.until('finished')
  const prompt = script({ say: 'No credit' }, { fail: 'No credit' })
  const beat = await create({ prompt, automation: heartbeat(thread.threadId) }, own.client)
  await beat.run()
  const lines = await thread.lines()
  // The first two lines are the message that opened the thread and its answer. The agent's text
  // equals the error, so the conversation shows it only once, in the error line.
  expect(lines.slice(2)).toEqual([`user: ${prompt}`, 'agent: ', 'error: No credit'])
  await own.restart(() => {
    const store = openStore(join(own.dataDir, 'quorvane.sqlite'))
    // `phase.at` is the time of the retry in milliseconds since 1970. With 0 it is long past, so
    // the host retries soon after its start and the test needn't wait. The statement changes all
    // rows, but this host has just one run.
    store.prepare("UPDATE schedule_runs SET record = json_set(record, '$.phase.at', 0)").run()
    store.close()
  })
  // The new attempt comes first and waits for a retry again. The earlier attempt has got its final
  // stop reason.
  await expect
    .poll(async () => (await beat.runs()).map(({ result }) => result?.stopReason))
    .toEqual(['retry-pending', 'agent-unavailable'])
  expect(await thread.lines()).toEqual(lines)
  await own.stop()
})

it('skips a scheduled run in an existing thread while that thread is being reverted', async () => {
  // The agent ends slowly, so that the revert is still waiting for it when the heartbeat starts.
  const thread = await driveThread(host.client, script({ saves: 1000 }, { say: 'Hi' }), { projectId })
  await thread.until('finished')
  const beat = await create({ automation: heartbeat(thread.threadId) })
  const [message] = (await thread.history()).runtimeItems
  // Not awaited yet, because the heartbeat has to start while this request is still open.
  const reverting = thread.post('checkpoint-revert', { checkpointItemId: message!.id, operationKey: 'k' })
  // Gives the revert a head start, so that the host is already busy with it when the run begins.
  await wait(50)
  expect(await beat.run()).toMatchObject({ status: 'skipped', result: { stopReason: 'target-busy' } })
  // Awaited at the end, so that a revert that fails also fails the test.
  await reverting
})

it('retries a run that exceeded the limit of active agents', async () => {
  // The open question keeps this agent's session active, so it uses up the limit of 1 that is set
  // below.
  const busy = await driveThread(host.client, script({ ask: 'Wait?' }))
  await busy.until('needs_approval')
  const settings = host.settings()
  const hostResourceAdmission = { ...settings.hostResourceAdmission, maxActiveAgentSessions: 1 }
  await host.callAsWindow('setSharedSettings', { ...settings, hostResourceAdmission })
  const schedule = await create({})
  expect((await schedule.run()).result).toMatchObject({ stopReason: 'retry-pending' })
  // Puts the old limit back before the next run, and also for the other tests on this host.
  await host.callAsWindow('setSharedSettings', settings)
  await busy.post('close')
  expect(await schedule.run()).toMatchObject({ status: 'succeeded' })
})

it('has the agent judge the stop condition', async () => {
  const agent = { agentKind: 'opencode', config: { model: 'one' } }
  const thread = await startConversation(host.client, { ...agent, projectId, prompt: 'Hi' })
  await thread.until('finished')
  const completionPolicy = { kind: 'ai-evaluated', stopWhen: 'Green', confidenceThreshold: 0.8 }
  const schedule = await create({
    ...agent,
    projectId,
    automation: heartbeat(thread.threadId, { completionPolicy }),
  })
  expect((await schedule.run()).result).toMatchObject({
    stopReason: 'completion-condition',
    completionEvaluation: { condition: 'Green', reason: 'All green.', confidence: 0.9 },
  })
  // The user sees the thread, but the result stays unread, because only the result says that the schedule no
  // longer runs.
  await thread.post('command', { kind: 'acknowledge' })
  expect((await schedule.runs())[0]?.result?.unread).toBe(true)

  // Now 0.9 is below 1, so the same verdict isn't sure enough and the schedule goes on.
  const unsure = { ...completionPolicy, confidenceThreshold: 1 }
  const watched = await create({
    ...agent,
    projectId,
    automation: heartbeat(thread.threadId, { completionPolicy: unsure }),
  })
  await watched.start()
  await thread.until('finished')
  // The user reads the thread when the turn has finished, which can be before the run has its
  // result. Such a result has to end up as read.
  await thread.post('command', { kind: 'acknowledge' })
  expect((await watched.ended()).result?.unread).toBe(false)
})

it('refuses a schedule for an impossible time or from a read-only user', async () => {
  const command = { kind: 'create', task: taskOf({}) }
  const send = () => host.client.post(COMMAND, command, { commandId: 'editor' })
  // Both requests carry the same command ID, so the second one gets the answer of the first. If it
  // created another schedule, the IDs in the answers would differ.
  expect(await send()).toEqual(await send())
  // Asks for 30 February. The expression is well formed, but no such day ever comes.
  const recurrence = { kind: 'cron', expression: '0 0 30 2 *', timeZone: 'UTC' } as const
  await expect(create({ recurrence })).rejects.toThrow('No real cron occurrence')
  // Creating a schedule needs `session:operate`, which this paired client doesn't have.
  await expect((await host.pair(['session:read'])).post(COMMAND, command)).rejects.toMatchObject({
    status: 403,
  })
})

it('neither loses nor repeats a run when the host is killed', async () => {
  const [dataDir, marks] = [join(folder, 'killed'), join(folder, 'marks')]
  writeFileSync(marks, '')
  // A separate process, because a host inside the test's own process couldn't be killed.
  let running = await startHostProcess(dataDir)
  const client = await createTestClient(running.address, running.credential)
  // Starts again with the same data folder. The new process can have another address, so the
  // client is changed in place, and the functions of `schedule`, which hold that client, keep
  // working.
  async function killAndStart() {
    await running.kill()
    running = await startHostProcess(dataDir)
    client.address = running.address
  }
  // Each execution adds one line to the file. The long wait at the end keeps the run going until
  // the second kill.
  const prompt = script({ run: `echo ran >> ${marks}` }, { say: 'Marked' }, { wait: 600_000 })
  const automation = normalizeScheduleAutomation({ misfirePolicy: 'coalesce' })
  const schedule = await create({ prompt, config: trusted, automation }, client)

  expect((await schedule.start()).schedule.lastStatus).toBe('running')
  // Kills the host right after it has accepted the run. The run must not get lost, so the agent
  // still has to do its work after the restart.
  await killAndStart()
  const { threadId } = (await schedule.runs())[0]!
  await expect.poll(() => readConversation(client, threadId!)).toContain('agent: Marked')
  const messages = (await readConversation(client, threadId!)).filter((line) => line.startsWith('user: '))
  // A second message would mean that the restart had sent the prompt twice.
  expect(messages).toHaveLength(1)
  // This time the agent has already done its work, so the run must end as interrupted instead of
  // starting over.
  await killAndStart()
  expect(await schedule.runs()).toMatchObject([
    { status: 'interrupted', result: { stopReason: 'host-shutdown' } },
  ])
  // One line proves that the command ran exactly once across both kills.
  expect(readFileSync(marks, 'utf8')).toBe('ran\n')
})

it("restores a thread's model if the host is killed during a scheduled run in it, but keeps new permissions", async () => {
  const dataDir = join(folder, 'killed-heartbeat')
  const running = await startHostProcess(dataDir)
  const client = await createTestClient(running.address, running.credential)
  const thread = await driveThread(client, script({ say: 'Hi' }))
  await thread.until('finished')
  const prompt = script({ say: 'Beat' }, { wait: 600_000 })
  await (
    await create({ prompt, config: { model: 'steady' }, automation: heartbeat(thread.threadId) }, client)
  ).start()
  // By now the run is under way, and the thread has switched to the model of the schedule.
  await expect.poll(thread.lines).toContain('agent: Beat')
  expect((await thread.history()).thread.config.model).toBe('steady')
  // The user changes the permissions during the run. Putting back the whole earlier config after
  // the kill would lose this change.
  await thread.post('command', { kind: 'set-permissions', permissions: { approvalPolicy: 'ask' } })
  await running.kill()
  client.address = (await startHostProcess(dataDir)).address
  // Only the model goes back to its earlier value.
  expect((await thread.history()).thread.config).toMatchObject({ model: 'quick', approvalPolicy: 'ask' })
})
