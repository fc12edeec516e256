import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { ScriptStep } from '../../host/agents/practice/script.ts'
import { PRACTICE_AGENT_KIND } from '../../host/agents/practiceAgent.ts'
import type { TestClient } from '../../host/testing/testClient.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Thread, ThreadStatus } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadCommandOf } from '../../renderer/contracts/records/threads/threadCommand.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import { type Checkout, checkoutAt, type Place } from './place.ts'
import { PROJECT_NAMES, type ProjectName, projectPath, worktreePath } from './repositories.ts'

/** `id` is the thread's id on its host. Paired clients prefix it with their own name for that host. */
export type ThreadName = { id: string; title: string }

export type NewThread = Partial<Omit<ThreadCommandOf<'start'>, 'kind' | 'prompt'>> & {
  title: string
  prompt: string
  /** The project that the thread belongs to, `bakery` by default. */
  project?: ProjectName
  /** Lets the agent edit files and run commands without asking. */
  trusted?: boolean
  /** The status to wait for, `finished` by default. */
  until?: ThreadStatus
}

const named = (number: number, title: string): ThreadName => ({
  id: `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`,
  title,
})

const THREADS = {
  finished: named(1, 'Find my way around the shop'),
  starred: named(2, 'Explain the cart'),
  inWorktree: named(3, 'Sell gift cards'),
  failed: named(4, 'Import the harbour tables'),
  interrupted: named(5, 'Check the spring tides'),
  done: named(6, 'Look over the last commits'),
  archived: named(7, 'Tidy the release notes'),
  rough: named(12, 'Why does <Button> want an Array<string>?'),
  long: named(13, 'Move src/**/*.js to TypeScript, module by module'),
  // The following threads only exist if the test's world has the option `live`.
  idle: named(8, 'List the chapters'),
  working: named(9, 'Speed up the checkout'),
  needsApproval: named(10, 'Update the opening hours'),
  needsReply: named(11, 'Store the measurements'),
}

/** Returns a prompt that makes the practice agent, which needs no model, take these steps. */
export const scripted = (text: string, ...steps: ScriptStep[]) => `${text}\nscript ${JSON.stringify(steps)}`

export type World = ReturnType<typeof worldOn>

const SLOWEST_TURN_MS = 60_000

/** Gives tests direct access to the host and its files, without going through a window. */
export function worldOn(place: Place, client: TestClient) {
  const readThread = async ({ id }: ThreadName) =>
    (await client.get<ThreadSnapshot>(`/api/threads/${id}/history`)).thread

  async function waitForThread(name: ThreadName, isThere: (thread: Thread) => boolean) {
    const deadline = Date.now() + SLOWEST_TURN_MS
    for (let thread = await readThread(name); !isThere(thread); thread = await readThread(name)) {
      if (thread.status === 'error' || Date.now() > deadline) {
        throw new Error(`"${name.title}" stays ${thread.status}. ${thread.errorMessage ?? ''}`)
      }
      await wait(40)
    }
  }

  /** Adds a folder that the user trusts as a project, or returns the existing project for this folder. */
  async function addProject(path: string): Promise<Project> {
    const command = { kind: 'add-existing', path }
    const { project } = await client.post<{ project: Project }>('/api/projects/command', command)
    await client.call('trustFolder', { projectLocation: project.location })
    return project
  }

  const checkouts = PROJECT_NAMES.map((name) => [name, checkoutAt(place, projectPath(place, name))])
  return {
    ...place,
    /** A paired client with all permissions. */
    client,
    projects: Object.fromEntries(checkouts) as Record<ProjectName, Checkout>,
    worktree: checkoutAt(place, worktreePath(place)),
    threads: THREADS,
    addProject,
    /** Adds a project with three thousand files, which would slow down the tests that don't need it. */
    async addWarehouse(): Promise<Checkout> {
      const checkout = checkoutAt(place, join(place.home, 'code', 'warehouse'))
      checkoutAt(place, place.home).git(
        'clone',
        join(place.folder, 'remotes', 'warehouse.git'),
        checkout.path,
      )
      await addProject(checkout.path)
      return checkout
    },
    readThread,
    waitForThread,

    async addThread({ project = 'bakery', trusted, until = 'finished', threadId, ...start }: NewThread) {
      const name: ThreadName = { id: threadId ?? randomUUID(), title: start.title }
      await client.post(`/api/threads/${name.id}/command`, {
        kind: 'start',
        projectId: start.projectId ?? (await addProject(projectPath(place, project))).id,
        agentKind: PRACTICE_AGENT_KIND,
        config: { model: 'quick', ...(trusted && { approvalPolicy: 'bypass' }) },
        presentationMode: 'gui',
        ...start,
      })
      await waitForThread(name, ({ status }) => {
        if (status === 'finished' && until !== status) throw new Error(`"${name.title}" was never ${until}.`)
        return status === until
      })
      return name
    },

    /** Runs one more turn in a thread whose agent is running. */
    async prompt(name: ThreadName, prompt: string, until: ThreadStatus = 'finished') {
      const before = await readThread(name)
      await client.post(`/api/threads/${name.id}/send`, { prompt, config: before.config })
      await waitForThread(name, ({ status, lastTurnEndedAt }) => {
        if (until !== 'finished') return status === until
        // A window that shows the thread may already have marked the finished turn as seen, which changes the
        // status to `idle`.
        const isAtRest = status === 'finished' || status === 'idle'
        return isAtRest && lastTurnEndedAt !== before.lastTurnEndedAt
      })
    },

    /** Sends a command to the thread, such as `{ kind: 'archive' }`. */
    command: ({ id }: ThreadName, command: { kind: string; [member: string]: unknown }) =>
      client.post(`/api/threads/${id}/command`, command),
  }
}
