/*
 * Checks the regular clean-up of threads from the outside: the tests drive a real test host
 * through its client, move the fake clock ahead by hours or days, and read back what the host has
 * changed. Most of them share one host, whose settings and clock carry over from test to test.
 * Those that need a terminal agent or the data folder start their own and must stop it in
 * `finally`. Advancing the timers fires the clean-up's interval at once, but its effects may need
 * real time, which is why many checks poll.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import { installStandInAgent } from '../../e2e/world/standInAgent.ts'
import {
  normalizeScheduleAutomation,
  type Schedule,
  type ScheduleRun,
} from '../../renderer/contracts/records/automation/schedule.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import { DEFAULT_PAIRING_SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { threadFolder } from '../files/attachments.ts'
import { hostForFolders } from '../git/testRepository.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { startTestHost } from '../testing/startTestHost.ts'

// Fakes only the timers that the clean-up uses. Requests and agents keep the real ones.
vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'], shouldAdvanceTime: true })
afterAll(() => void vi.useRealTimers())

/**
 * `host` is a function. Read `host().client` afresh for each use, because pairing again replaces
 * the client.
 */
const { host } = hostForFolders()
const HOUR_MS = 3_600_000

// Pair again before each test, because the tests move the clock by days, and a client's access expires after
// one.
beforeEach(async () => void (host().client = await host().pair(DEFAULT_PAIRING_SCOPES)))

// The two threads differ in one point: one has finished, the other waits for an approval. Only the
// first may lose its agent.
it('ends an idle agent without changing its thread, and resumes the session with the next message', async () => {
  const idle = await driveThread(host().client, script({ say: 'Done' }))
  const asking = await driveThread(host().client, script({ ask: 'Wait?' }))
  await idle.until('finished')
  await asking.until('needs_approval')
  // Remembered before the clock moves, to show later that the clean-up leaves `updatedAt` alone
  // and that the restarted agent continues the same session.
  const { sessionRef, updatedAt } = (await idle.history()).thread
  // Fires the one-minute interval 120 times, which takes the finished thread past the default idle
  // limit.
  vi.advanceTimersByTime(2 * HOUR_MS)

  // The rejected message is the proof that the agent has ended, since the thread itself still says
  // `finished`.
  await expect(idle.send('more')).rejects.toMatchObject({ code: 'thread_session_not_live' })
  expect((await idle.history()).thread).toMatchObject({ status: 'finished', updatedAt })
  await idle.restart({ prompt: script({ say: 'Back' }) })
  await expect.poll(async () => (await idle.lines()).at(-1)).toBe('agent: Back')
  expect((await idle.history()).thread.sessionRef?.providerSessionId).toBe(sessionRef?.providerSessionId)
  // An approval can only be answered while its agent runs, so this shows that the waiting agent
  // outlived the same two hours.
  await asking.answer('allow')
  await asking.until('finished')
})

it('restarts an ended agent for a message, which runs only once even if it is sent twice', async () => {
  const idle = await driveThread(host().client, script({ say: 'Done' }))
  await idle.until('finished')
  vi.advanceTimersByTime(2 * HOUR_MS)
  await expect(idle.send('more')).rejects.toMatchObject({ code: 'thread_session_not_live' })
  const { config, sessionRef } = (await idle.history()).thread
  // `startsAgent` makes the difference to the rejected `send` above: it permits the host to start
  // an agent for this message. Both posts carry the same `userMessageItemId`, so the second is a
  // repetition and not a new message.
  const message = { prompt: script({ say: 'Back' }), config, userMessageItemId: 'user-9', startsAgent: true }
  for (const _time of ['first', 'again, for want of an answer']) await idle.post('send', message)
  await idle.until('finished')
  // Skips the two lines of the first turn. Exactly two more must follow, the message and its
  // answer; a message that ran twice would leave more.
  expect((await idle.lines()).slice(2)).toEqual([expect.stringContaining('Back'), 'agent: Back'])
  expect((await idle.history()).thread.sessionRef?.providerSessionId).toBe(sessionRef?.providerSessionId)
})

const IN_TERMINAL = { agentKind: 'claude', presentationMode: 'terminal' }

/** Starts a host whose agent has a terminal interface. */
async function startOwnHost() {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-terminal-'))
  installStandInAgent({ bin }, 'claude-agent-acp', { models: { one: 'One' } })
  // Like real agents, the program starts an MCP server and a command in separate process groups. The command
  // runs until the file `busy` is deleted.
  const program = `#!/bin/bash
printf '\\033[?2004h\\033]7501;state=done\\007'
set -m
coproc cat
sh -c 'while [ -e "${join(bin, 'busy')}" ]; do sleep 0.1; done; true' &
set +m
cat
`
  // The file must be executable for the host to start it. In the script, `set -m` gives the
  // background jobs their own process groups, and the final `cat` keeps the program running until
  // its input ends. The backslashes are doubled so that `printf`, and not the template string,
  // interprets the escapes.
  writeFileSync(join(bin, 'claude'), program, { mode: 0o755 })
  const own = await startTestHost({ agentPath: bin })
  // The host stops before the folder is deleted, because its agents run programs from there.
  const stop = async () => {
    await own.stop()
    rmSync(bin, { recursive: true })
  }
  return { own, stop, busy: join(bin, 'busy') }
}

it('ends an idle terminal agent once no window shows it and its commands have ended', async () => {
  const { own, stop, busy } = await startOwnHost()
  try {
    // Must exist before the agent starts. Otherwise the loop in the script would end at its first
    // look, and no command would keep the agent busy.
    writeFileSync(busy, '')
    const thread = await driveThread(own.client, '', IN_TERMINAL)
    // The session reference appears once the terminal agent has started, so the clock doesn't move
    // before there is an agent to end.
    await expect.poll(async () => (await thread.history()).thread.sessionRef).toBeDefined()
    const window = await own.client.connect()
    const { threadId: id } = thread
    // Makes this connection count as a window that shows the terminal. The result is awaited, so
    // the watch is in place before the clock moves.
    window.send({ type: 'terminal-watch', id, cursorSync: { version: 1, watchId: 'w' } })
    await window.next(({ type }) => type === 'terminal-watch-result')
    vi.advanceTimersByTime(2 * HOUR_MS)
    // Two idle hours were enough to end an agent in the first test. Here the agent stays, as an
    // ended one would make the status `inactive`.
    expect((await thread.history()).thread.status).toBe('idle')
    await window.close()
    // Gives the status after one more round of the clean-up, two hours later. `setSystemTime`
    // changes the date without firing timers; the minute after it fires the interval once. It
    // pairs each time because the jumps add up: twelve looks already make a day, after which an
    // older client would have no access.
    const endsLater = async () => {
      // Jump ahead in one step. Otherwise, the host would look for idle agents in each of the skipped
      // minutes.
      vi.setSystemTime(Date.now() + 2 * HOUR_MS)
      vi.advanceTimersByTime(60_000)
      const client = await own.pair(DEFAULT_PAIRING_SCOPES)
      return (await client.get<ThreadSnapshot>(`/api/threads/${id}/history`)).thread.status
    }
    // The window is gone, so only the running command can still hold the agent. The real pauses
    // give the host time to end the agent, should it wrongly decide to, and the next look would
    // notice.
    for (let looks = 0; looks < 5; looks += 1) {
      expect(await endsLater()).toBe('idle')
      await wait(100)
    }
    // The command checks for the file every 0.1 seconds, so it ends shortly after this. The host
    // can notice that only in a later round, hence the polling.
    rmSync(busy)
    await expect.poll(endsLater, { interval: 200 }).toBe('inactive')
  } finally {
    await stop()
  }
})

it('archives threads that have been done for as long as the settings say', async () => {
  const create = () => driveThread(host().client, '', { kind: 'create', title: 'A thread' })
  // Of the four threads, only `done` meets all conditions for archiving. Each of the others fails
  // one: it has a star, isn't done, or is the target of a schedule.
  const [done, starred, open, awaited] = await Promise.all([create(), create(), create(), create()])
  const task = {
    name: 'Look again',
    prompt: 'Look again',
    agentKind: 'practice',
    projectId: null,
    config: { model: 'quick' },
    recurrence: { kind: 'once', runAt: new Date(Date.now() + 10_000 * HOUR_MS).toISOString() },
    automation: normalizeScheduleAutomation({
      mode: { kind: 'heartbeat', targetThreadId: awaited.threadId },
    }),
    enabled: true,
  }
  // The schedule is enabled and targets `awaited`, which protects that thread. It is due in 10,000
  // hours, about 416 days, so it doesn't run while the test moves the clock by four days.
  await host().client.post('/api/schedules/command', { kind: 'create', task })
  for (const thread of [done, starred, awaited])
    await thread.post('command', { kind: 'set-done', done: true })
  await starred.post('command', { kind: 'set-starred', starred: true })
  // Sets the limit first and then lets the days pass, so the rounds in between already use it. The
  // days add up over the calls. Returns the ids of all archived threads, which the snapshot still
  // lists.
  const archivedAfter = async (days: number, setting: number) => {
    await host().client.post('/api/settings', { autoArchiveDoneAfterDays: setting })
    vi.advanceTimersByTime(days * 24 * HOUR_MS)
    host().client = await host().pair(DEFAULT_PAIRING_SCOPES)
    const { threads } = await host().client.get<{ threads: Thread[] }>('/api/snapshot')
    expect(threads.map(({ id }) => id)).toContain(open.threadId)
    return threads.filter(({ archived }) => archived).map(({ id }) => id)
  }
  // One day has passed since the threads were marked as done, which is less than the limit of two.
  expect(await archivedAfter(1, 2)).toEqual([])
  // Three days have passed, but a setting of 0 turns archiving off.
  expect(await archivedAfter(2, 0)).toEqual([])
  // After four days with a limit of two, `done` is archived. The starred and the awaited thread
  // are just as old and stay.
  expect(await archivedAfter(1, 2)).toEqual([done.threadId])
})

it('marks the threads of old scheduled runs as done, unless the run failed', async () => {
  const run = async (prompt: string) => {
    const task = {
      name: 'Check',
      prompt,
      agentKind: PRACTICE_AGENT_KIND,
      projectId: null,
      config: { model: 'quick' },
      recurrence: { kind: 'once', runAt: new Date(Date.now() + 10_000 * HOUR_MS).toISOString() },
      automation: normalizeScheduleAutomation(undefined),
      enabled: true,
    }
    const { client } = host()
    const { schedule } = await client.post<{ schedule: Schedule }>('/api/schedules/command', {
      kind: 'create',
      task,
    })
    // Runs the schedule now, since its own time is 10,000 hours away.
    await client.post('/api/schedules/command', { kind: 'run', id: schedule.id })
    const last = async () =>
      (await client.get<{ runs: ScheduleRun[] }>(`/api/schedules/runs?id=${schedule.id}`)).runs[0]
    // A run has a result only once it has ended. Waiting for it also makes sure that the run and
    // its thread exist for the next line.
    await expect.poll(async () => (await last())?.result).toBeDefined()
    return (await last())!.threadId!
  }
  await host().client.post('/api/settings', { autoArchiveDoneAfterDays: 5 })
  const [fine, faulty] = [await run(script({ say: 'Fine' })), await run('error')]
  // Six days exceed the limit of five set above. The same setting that archives done threads also
  // decides when old runs are put away.
  vi.advanceTimersByTime(6 * 24 * HOUR_MS)
  host().client = await host().pair(DEFAULT_PAIRING_SCOPES)
  const { threads } = await host().client.get<{ threads: Thread[] }>('/api/snapshot')
  // Gives `undefined` for a thread that isn't in the snapshot, so the expected `false` also proves
  // that the failed run's thread still exists.
  const isDone = (threadId: string) => threads.find(({ id }) => id === threadId)?.done
  expect([isDone(fine), isDone(faulty)]).toEqual([true, false])
})

it('deletes uploaded files that no message has used for a month', async () => {
  const { own, stop } = await startOwnHost()
  try {
    // Writes the file straight into the attachment folder of a composer instead of going through a
    // request. The random folder keeps files of the same name apart.
    const upload = (composer: string) => {
      const path = join(threadFolder(own.dataDir, composer), randomUUID(), 'note.txt')
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, 'attached')
      return path
    }
    // One file goes to an ordinary agent and the other to a terminal agent, because both kinds of
    // message must count as use.
    const [sent, typed] = [upload('draft-a'), upload('draft-b')]
    const attach = (path: string) => ({ segments: [{ kind: 'attachment' as const, path }] })
    const thread = await driveThread(own.client, 'Read this', attach(sent))
    await thread.until('finished')
    const inTerminal = await driveThread(own.client, 'And this', { ...IN_TERMINAL, ...attach(typed) })
    await expect.poll(async () => (await inTerminal.history()).thread.sessionRef).toBeDefined()
    // Upload this file only after the turns above. They may take so long that the host searches for unused
    // files in the meantime.
    const forgotten = upload('draft-c')
    // Moves the date in one jump and fires a single round. Any jump of at least a day makes that
    // round search for unused files, as the search runs at most once a day.
    const goOn = (days: number) => {
      vi.setSystemTime(Date.now() + days * 24 * HOUR_MS)
      vi.advanceTimersByTime(60_000)
    }

    // The host must keep this file for now: it has only just found that no message uses it, and a composer
    // may still need it.
    goOn(40)
    // `setTimeout` isn't faked, so this is a real pause. It gives a wrong deletion time to happen
    // before the check.
    await new Promise((resolve) => setTimeout(resolve, 200))
    expect(existsSync(forgotten)).toBe(true)
    // Each look lets another 31 days pass, more than the month that an unused file is kept. The
    // deletion may finish after `existsSync` has looked, and then a later poll sees it.
    const isThereLater = () => {
      goOn(31)
      return existsSync(forgotten)
    }
    await expect.poll(isThereLater).toBe(false)
    // These two are older than the deleted file, so it is their use in messages that keeps them,
    // not their age.
    expect([sent, typed].map(existsSync)).toEqual([true, true])
  } finally {
    await stop()
  }
})
