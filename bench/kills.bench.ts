import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { randomNumbers } from '../e2e/harness/randomNumbers.ts'
import { withApp } from '../e2e/harness/withApp.ts'
import {
  fateOf,
  isKeptInWindow,
  heardWord,
  KILL_PROJECTS,
  killAgents,
  laterFateOf,
  LATER_ROADS,
  newWord,
  prepareLater,
  prepareProjects,
  sendAgain,
  startWork,
} from '../e2e/steps/killAtSend.ts'
import { type ProjectName, projectPath } from '../e2e/world/repositories.ts'
import { PRACTICE_AGENT_KIND } from '../host/agents/practiceAgent.ts'
import { TestRequestError } from '../host/testing/testClient.ts'

/*
 * Sends messages, and kills the window, the host or the agents at a random moment before the first word of
 * the answer. No message may reach its agent twice. If one doesn't arrive, the user must see that, and a
 * message that is shown as waiting or not sent must arrive when it is sent again. Most messages are the first
 * of their thread. Others are sent while the agent works, or answer its request for permission. Runs only on
 * request.
 */

const MESSAGES = Number(process.env.QUORVANE_MESSAGES ?? 1000)
const SEED = Number(process.env.QUORVANE_SEED ?? 1)
/**
 * The share of rounds with new threads in which a message is typed in a window. In the others, requests to
 * the host send several messages at once, which is far faster.
 */
const IN_WINDOW = Number(process.env.QUORVANE_IN_WINDOW ?? 0.2)
/** The share of rounds whose messages go to agents that are already working. */
const LATER = Number(process.env.QUORVANE_LATER ?? 0.3)
const AT_ONCE = Number(process.env.QUORVANE_AT_ONCE ?? 8)
const LATEST_KILL_MS = Number(process.env.QUORVANE_LATEST_KILL_MS ?? 2500)

type Round = { name: string; words: string[]; project: ProjectName }

await withApp(
  'browser',
  { expectedErrors: [/Failed to load resource|WebSocket connection|lost the page/], loadsLate: true },
  async (app) => {
    const random = randomNumbers(SEED)
    const anyOf = <T>(choices: readonly T[]) => choices[Math.floor(random() * choices.length)]!
    const counts: Record<string, number> = {}
    let faults = 0
    await prepareProjects(app)
    await app.reload()

    const kill = {
      host: () => app.restartHost(undefined, 'SIGKILL'),
      agents: async () => killAgents(app.world.home),
      window: () => app.reload(),
    }

    async function sendInWindow(): Promise<Round> {
      const place = anyOf(['worktree', 'folder'] as const)
      const word = newWord()
      await app.openDraft(KILL_PROJECTS[place])
      const editor = await app.enterComposer()
      await editor.fill(heardWord(word))
      await app.page
        .getByRole('button', { name: 'Send', exact: true })
        .and(app.page.locator(':enabled'))
        .waitFor()
      const victim = anyOf(['window', 'window', 'host', 'agents'] as const)
      await editor.press('Enter')
      await wait(random() ** 2 * LATEST_KILL_MS)
      await kill[victim]()
      return { name: `${victim}, from a window, ${place}`, words: [word], project: KILL_PROJECTS[place] }
    }

    /**
     * Starts several threads at once, and kills the host or the agents meanwhile. Sends the requests without
     * a window, but repeats each of them until the host answers, as a window would.
     */
    async function sendSeveral(): Promise<Round> {
      const place = anyOf(['worktree', 'folder'] as const)
      const { client } = app.world
      const { id: projectId } = await app.world.addProject(projectPath(app.world, KILL_PROJECTS[place]))
      const words = Array.from({ length: AT_ONCE }, newWord)
      const sends = words.map(async (word) => {
        await wait(random() * 300)
        const threadId = randomUUID()
        const command = {
          kind: 'create',
          projectId,
          title: word,
          agentKind: PRACTICE_AGENT_KIND,
          config: { model: 'quick', approvalPolicy: 'bypass' },
          ...(place === 'worktree' && { worktreeBranch: word }),
          firstMessage: {
            prompt: heardWord(word),
            userMessageItemId: `user-${threadId}`,
            ...(place === 'worktree' && { newWorktree: { createBranch: true, transferUncommitted: false } }),
          },
        }
        for (;;) {
          try {
            return await client.post(`/api/threads/${threadId}/command`, command, { commandId: threadId })
          } catch (error) {
            if (error instanceof TestRequestError) throw error
            await wait(100)
          }
        }
      })
      const victim = anyOf(['host', 'agents'] as const)
      await wait(random() * LATEST_KILL_MS)
      await kill[victim]()
      await Promise.all(sends)
      return { name: `${victim}, ${place}`, words, project: KILL_PROJECTS[place] }
    }

    async function sendLaterOnes(): Promise<void> {
      const road = anyOf(LATER_ROADS)
      const threads = await Promise.all(
        Array.from({ length: AT_ONCE }, () => startWork(app, newWord(), road, 2000 + random() * 3000)),
      )
      const ready = await Promise.all(threads.map((thread) => prepareLater(app, thread, road)))
      const sends = ready.map((send) => send())
      const victim = anyOf(['host', 'agents'] as const)
      await wait(random() * LATEST_KILL_MS)
      await kill[victim]()
      await Promise.all(sends)
      for (const thread of threads) count(thread.title, await laterFateOf(app, thread), `${victim}, ${road}`)
    }

    function count(word: string, fate: string, name: string): void {
      if (fate.startsWith('wrong')) {
        faults += 1
        console.log(`${word}: ${fate} (${name})`)
      }
      counts[`${name}: ${fate}`] = (counts[`${name}: ${fate}`] ?? 0) + 1
    }

    for (let sent = 0; sent < MESSAGES;) {
      if (random() < LATER) {
        await sendLaterOnes()
        sent += AT_ONCE
        continue
      }
      const { name, words, project } = await (random() < IN_WINDOW ? sendInWindow() : sendSeveral())
      for (const word of words) {
        let fate = await fateOf(app, word)
        if (fate === 'no thread' && !(await isKeptInWindow(app, word, project))) {
          // Check again: on a busy machine, the host may not have stored the message before the first check.
          fate = await fateOf(app, word)
          if (fate === 'no thread') fate = 'wrong: nowhere'
        }
        if (fate === 'not sent') {
          await sendAgain(app, word)
          const next = await fateOf(app, word)
          if (next !== 'arrived') fate = `wrong: not sent, and sent again ${next}`
        }
        count(word, fate, name)
      }
      sent += words.length
      console.log(`${sent} messages, ${faults} faults`)
    }
    for (const [name, count] of Object.entries(counts).sort()) console.log(`${count} × ${name}`)
    console.log(`${faults} faults`)
    if (faults > 0) process.exitCode = 1
  },
)
