import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { PRACTICE_AGENT_KIND } from '../../host/agents/practiceAgent.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import { TestRequestError } from '../../host/testing/testClient.ts'
import { NO_LIVE_SESSION_CODE } from '../../renderer/contracts/wire/names.ts'
import type { App } from '../harness/withApp.ts'
import type { ProjectName } from '../world/repositories.ts'
import { projectPath } from '../world/repositories.ts'
import { scripted, type ThreadName } from '../world/world.ts'

/* Helpers for tests that kill the window, the host or the agent before the agent's first word. */

/** In the first project, agents work in worktrees, in the second in the project's own folder. */
export const KILL_PROJECTS = { worktree: 'bakery', folder: 'tides' } satisfies Record<string, ProjectName>

/**
 * A prompt that makes the agent write the word to a file before it answers. The file shows that the agent got
 * the message, even if the host or the agent is killed afterwards.
 */
export const heardWord = (word: string) => scripted(word, ...heard(word))
const heard = (word: string) => [{ run: `echo ${word} >> "$HOME/heard"` }, { say: word }]

export const newWord = () => `word-${randomUUID().slice(0, 8)}`

export async function prepareProjects({ world }: App): Promise<void> {
  for (const [place, name] of Object.entries(KILL_PROJECTS)) {
    const { id } = await world.addProject(projectPath(world, name))
    await world.client.post('/api/projects/command', {
      kind: 'set-draft-config',
      projectId: id,
      lastDraftConfig: {
        agentKind: PRACTICE_AGENT_KIND,
        model: 'quick',
        approvalPolicy: 'bypass',
        worktreeMode: place === 'worktree',
      },
    })
  }
}

export type Fate =
  /** The agent got the message exactly once. */
  | 'arrived'
  /** The thread shows the message as not sent, with a button that sends it again. */
  | 'not sent'
  /** The agent got the message, but was killed before it did anything. The thread says so. */
  | 'cut off'
  /** No host got the message. The window keeps the text. */
  | 'no thread'
  | `wrong: ${string}`

/** Waits until the message's thread is idle, and returns what became of the message. */
export async function fateOf({ world }: App, word: string): Promise<Fate> {
  const { client, home } = world
  const deadline = Date.now() + 90_000
  for (;;) {
    const { threads } = await client.get<{ threads: Thread[] }>('/api/threads')
    const found: ThreadSnapshot[] = []
    for (const { id, title } of threads.filter((thread) => thread.title.includes(word)))
      if (title) found.push(await client.get<ThreadSnapshot>(`/api/threads/${id}/history`))
    const isMoving = found.some(({ thread }) => ['launching', 'working'].includes(thread.status))
    if (isMoving && Date.now() < deadline) {
      await wait(100)
      continue
    }
    const times = timesHeard(home, word)
    if (times > 1) return `wrong: heard ${times} times`
    if (found.length === 0) return times ? 'wrong: heard without a thread' : 'no thread'
    if (found.length > 1) return `wrong: ${found.length} threads`
    const { thread, runtimeItems } = found[0]!
    if (isMoving) return `wrong: ${thread.status} for ever`
    const message = runtimeItems.find(({ type }) => type === 'user_message')
    if (!message) return 'wrong: a thread without its message'
    if (message.payload.isUnsent === true) return times ? 'wrong: heard, and called not sent' : 'not sent'
    if (times) return 'arrived'
    return thread.interruptedTurn || thread.status === 'error'
      ? 'cut off'
      : 'wrong: called sent, and never heard'
  }
}

function timesHeard(home: string, word: string): number {
  const file = join(home, 'heard')
  return existsSync(file) ? readFileSync(file, 'utf8').split(word).length - 1 : 0
}

/** Whether the project's new-thread view still has the text, at once or after pressing "Restore". */
export async function isKeptInWindow(app: App, word: string, project: ProjectName): Promise<boolean> {
  const { page, press } = app
  const restore = page.getByRole('button', { name: /^Restore/ }).first()
  await app.openDraft(project)
  const editor = await app.enterComposer()
  const deadline = Date.now() + 60_000
  let isKept = false
  while (!isKept && Date.now() < deadline) {
    isKept = (await editor.innerText()).includes(word)
    if (!isKept && (await restore.isVisible())) await press(restore, { timeout: 2000 }).catch(() => undefined)
    await wait(200)
  }
  await editor.fill('')
  return isKept
}

/** Retries a message that was not sent, with the same request as the button in its thread. */
export async function sendAgain({ world: { client } }: App, word: string): Promise<void> {
  const { threads } = await client.get<{ threads: Thread[] }>('/api/threads')
  const { id, agentKind, config } = threads.find(({ title }) => title.includes(word))!
  const { runtimeItems } = await client.get<ThreadSnapshot>(`/api/threads/${id}/history`)
  const { id: userMessageItemId } = runtimeItems.find(({ payload }) => payload.isUnsent === true)!
  const projectLocation = { kind: 'posix', path: '/' }
  const start = { threadId: id, agentKind, config, prompt: '', userMessageItemId, projectLocation }
  await client.post('/api/threads/start', start)
}

/** The ways to send something to an agent that is already working. */
export const LATER_ROADS = ['send', 'steer', 'queue', 'answer'] as const
export type LaterRoad = (typeof LATER_ROADS)[number]

const itemIdOf = (word: string) => `user-${word}`

/**
 * Starts a thread whose agent works for `workMs`. If `road` is `answer`, the agent asks for permission
 * instead, and says the word once the user allows it.
 */
export async function startWork({ world }: App, word: string, road: LaterRoad, workMs: number) {
  const steps = road === 'answer' ? [{ ask: 'May I?' }, ...heard(word)] : [{ wait: workMs }]
  return world.addThread({
    title: word,
    prompt: scripted('Begin', ...steps),
    trusted: road !== 'answer',
    until: road === 'answer' ? 'needs_approval' : 'working',
  })
}

/**
 * Returns a function that sends a message to an agent that is already working. `road` is the way to send it.
 * Like the client, the function retries until the host answers, and restarts the agent if necessary.
 */
export async function prepareLater(
  { world: { client, readThread } }: App,
  thread: ThreadName,
  road: LaterRoad,
): Promise<() => Promise<void>> {
  const { id: threadId, title: word } = thread
  const { agentKind, config } = await readThread(thread)
  const message = { threadId, prompt: heardWord(word), config, userMessageItemId: itemIdOf(word) }
  const history = await client.get<ThreadSnapshot>(`/api/threads/${threadId}/history`)
  const request = history.runtimeItems.find(({ type }) => type === 'pending_request')
  const send = {
    send: () => client.post(`/api/threads/${threadId}/send`, { ...message, startsAgent: true }),
    steer: () => client.post(`/api/threads/${threadId}/steer/set`, message),
    queue: () => client.call('queueThreadFollowUp', message),
    answer: () =>
      client.post(`/api/threads/${threadId}/requests/resolve`, {
        requestId: request?.payload.requestId,
        method: 'requestPermission',
        response: { optionId: 'allow' },
      }),
  }[road]
  return async () => {
    for (;;) {
      try {
        await send()
        return
      } catch (error) {
        if (!(error instanceof TestRequestError)) await wait(100)
        else if (road === 'answer') return // The agent no longer waits for the answer.
        else if (error.code !== NO_LIVE_SESSION_CODE) throw error
        else {
          const projectLocation = { kind: 'posix', path: '/' }
          const start = { ...message, agentKind, projectLocation }
          const isStarted = await client.post('/api/threads/start', start).then(
            () => true,
            () => false,
          )
          if (isStarted) return
        }
      }
    }
  }
}

/**
 * Waits until the thread is idle, and returns what became of the message. If the message is still queued or
 * was not sent, this then sends it, with the same request as the thread's button, and checks that it arrives
 * exactly once.
 */
export async function laterFateOf(app: App, { id, title: word }: ThreadName): Promise<Fate | 'waiting'> {
  const { client, home } = app.world
  const read = async () => {
    const deadline = Date.now() + 90_000
    for (;;) {
      const snapshot = await client.get<ThreadSnapshot>(`/api/threads/${id}/history`)
      // The agent's request for permission was already answered, so `needs_approval` can't last.
      const isMoving = ['launching', 'working', 'needs_approval'].includes(snapshot.thread.status)
      if (!isMoving || Date.now() > deadline) return snapshot
      await wait(100)
    }
  }
  const { thread, runtimeItems, pendingSteer, followUpQueue } = await read()
  const times = timesHeard(home, word)
  const waits = [pendingSteer, ...(followUpQueue?.items ?? [])].some(
    (item) => item?.userMessageItemId === itemIdOf(word),
  )
  const message = runtimeItems.find((item) => item.id === itemIdOf(word))
  const isUnsent = message?.payload.isUnsent === true
  if (times > 1) return `wrong: heard ${times} times`
  if (times === 1) return waits || isUnsent ? 'wrong: heard, and called not sent' : 'arrived'
  if (!waits && !isUnsent) {
    const isKnown = message ?? runtimeItems.some(({ type }) => type === 'user_message')
    const isTold = thread.interruptedTurn || thread.status === 'error'
    return isKnown && isTold ? 'cut off' : `wrong: ${thread.status}, and never heard`
  }
  if (waits) await client.call('resumeThreadFollowUps', { threadId: id, id: 'any' })
  else await sendAgain(app, word)
  const deadline = Date.now() + 60_000
  while (timesHeard(home, word) === 0 && Date.now() < deadline) await wait(100)
  await read()
  const timesThen = timesHeard(home, word)
  if (timesThen !== 1) return `wrong: ${waits ? 'waiting' : 'not sent'}, and then heard ${timesThen} times`
  return waits ? 'waiting' : 'not sent'
}

/** Kills all practice agents that run with this home folder. */
export function killAgents(home: string): void {
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      const read = (file: string) => readFileSync(`/proc/${pid}/${file}`, 'utf8')
      if (read('cmdline').includes('practiceAgent') && read('environ').split('\0').includes(`HOME=${home}`))
        process.kill(Number(pid), 'SIGKILL')
    } catch {
      // Ignore the error: the process has ended since `/proc` was read.
    }
  }
}
