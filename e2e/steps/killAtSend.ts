import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { PRACTICE_AGENT_KIND } from '../../host/agents/practiceAgent.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import type { App } from '../harness/withApp.ts'
import type { ProjectName } from '../world/repositories.ts'
import { projectPath } from '../world/repositories.ts'
import { scripted } from '../world/world.ts'

/* First messages whose window, host or agent is killed between Enter and the agent's first word. */

/** One of them works in worktrees, the other in its own folder. */
export const KILL_PROJECTS = { worktree: 'bakery', folder: 'tides' } satisfies Record<string, ProjectName>

/** The first thing that an agent does with a message is to write its word down, outside of all that may be killed. */
export const heardWord = (word: string) =>
  scripted(word, { run: `echo ${word} >> "$HOME/heard"` }, { say: word })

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
  /** The agent got it once. */
  | 'arrived'
  /** It stands in its thread with the button that sends it again. */
  | 'not sent'
  /** The agent had got it, and was killed before it did anything. The thread says so. */
  | 'cut off'
  /** No host had heard of it: the window keeps the text. */
  | 'no thread'
  | `wrong: ${string}`

/** Once nothing moves any more. */
export async function fateOf({ world }: App, word: string): Promise<Fate> {
  const { client, home } = world
  const timesHeard = () => {
    const file = join(home, 'heard')
    return existsSync(file) ? readFileSync(file, 'utf8').split(word).length - 1 : 0
  }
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
    const times = timesHeard()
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

/** In the new-thread view that it was written in, at once or at a press of "Restore". */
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

/** As the button does it. */
export async function sendAgain({ world: { client } }: App, word: string): Promise<void> {
  const { threads } = await client.get<{ threads: Thread[] }>('/api/threads')
  const { id, agentKind, config } = threads.find(({ title }) => title.includes(word))!
  const { runtimeItems } = await client.get<ThreadSnapshot>(`/api/threads/${id}/history`)
  const { id: userMessageItemId } = runtimeItems.find(({ type }) => type === 'user_message')!
  const projectLocation = { kind: 'posix', path: '/' }
  const start = { threadId: id, agentKind, config, prompt: '', userMessageItemId, projectLocation }
  await client.post('/api/threads/start', start)
}

/** The agents of this world, with whatever the host started for them. */
export function killAgents(home: string): void {
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      const read = (file: string) => readFileSync(`/proc/${pid}/${file}`, 'utf8')
      if (read('cmdline').includes('practiceAgent') && read('environ').split('\0').includes(`HOME=${home}`))
        process.kill(Number(pid), 'SIGKILL')
    } catch {
      // It has just ended.
    }
  }
}
