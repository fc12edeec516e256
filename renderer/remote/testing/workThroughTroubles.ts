import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, vi } from 'vitest'
import { PRACTICE_AGENT_KIND } from '../../../host/agents/practiceAgent.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { NO_LIVE_SESSION_CODE } from '../../contracts/wire/names.ts'
import type { FollowUpQueue } from '../../contracts/records/threads/runtimeEvent.ts'
import type { ThreadCommand } from '../../contracts/records/threads/threadCommand.ts'
import type { RecoveryWorld } from './openRecoveryWorld.ts'
import { seededRandom } from './seededRandom.ts'
import { allAnswered, untilAnswered } from './untilAnswered.ts'

/*
 * In this test, the connection fails in every way that occurs in practice, while this user and others keep
 * working. Whenever it is stable again, the window has to show the same state as the host without any action,
 * and the host must have received everything exactly once.
 */

const ROUNDS = 6
const STEPS_IN_ROUND = 40
const MAX_THREADS = 5
const config = { model: 'quick' }

export async function workThroughTroubles(
  world: RecoveryWorld,
  moreTroubles: Record<string, () => unknown> = {},
): Promise<void> {
  const { projectId, proxy, host, page, client } = world
  const { chance, below, pick } = seededRandom(Number(process.env.SEED ?? 7))
  const threadIds: string[] = []
  const sent: { threadId: string; text: string }[] = []

  /** Creates a prompt that makes the agent send a long answer. */
  function newPrompt(threadId: string): string {
    const text = `message ${sent.length + 1}.`
    sent.push({ threadId, text })
    return `script [{"say":"${text} "},{"flood":${1 + below(30)}},{"say":"end"}]`
  }
  function command(body: ThreadCommand): Promise<void> {
    const options = { commandId: randomUUID() }
    return untilAnswered(() => client.host().sendThreadCommand(body, options))
  }

  const work = {
    create() {
      const threadId = randomUUID()
      const prompt = newPrompt(threadId)
      const start = { kind: 'start', threadId, projectId, agentKind: PRACTICE_AGENT_KIND } as const
      // Add the thread only once it exists, since nothing can be done with it before.
      return command({ ...start, config, prompt }).then(() => threadIds.push(threadId))
    },
    write() {
      const threadId = pick(threadIds)
      const message = { threadId, prompt: newPrompt(threadId), config, userMessageItemId: randomUUID() }
      void untilAnswered(() =>
        client.host().withClient((to) =>
          to.sendThreadInput(message).catch((error: { code?: string }) => {
            if (error.code !== NO_LIVE_SESSION_CODE) throw error
            const projectLocation = { kind: 'posix', path: world.folder } as const
            return to.startThread({ ...message, projectLocation, agentKind: PRACTICE_AGENT_KIND })
          }),
        ),
      )
    },
    rename: () => void command({ kind: 'rename', threadId: pick(threadIds), title: `Title ${below(1000)}` }),
    star: () => void command({ kind: 'set-starred', threadId: pick(threadIds), starred: chance(0.5) }),
    async renameElsewhere() {
      const path = `/api/threads/${pick(threadIds)}/command`
      const rename = { kind: 'rename', title: `Other ${below(1000)}` }
      // Ignore errors, because this change isn't required. The test only compares what the window and the
      // host show.
      await host.client.post(path, rename, { commandId: randomUUID() }).catch(() => undefined)
    },
    look: () => client.toggleThread(pick(threadIds)),
  }
  const trouble = {
    ...moreTroubles,
    cut: () => proxy.cutSockets(),
    expireTokens: () => proxy.expireTokens(),
    skipEvent() {
      proxy.eventsToSkip++
    },
    answerLate() {
      proxy.answerDelayMs = below(300)
    },
    loseAnswer() {
      proxy.answersToLose++
    },
    async goDown() {
      proxy.isDown = true
      proxy.cutSockets()
      await wait(200)
      proxy.isDown = false
    },
    sleep: () => page.hideFor(pick([10_000, 120_000])),
  }

  await work.create()
  for (let round = 0; round < ROUNDS; round++) {
    if (threadIds.length < MAX_THREADS) ignoreFailure(work.create()) // `allAnswered` reports failures.
    for (let step = 0; step < STEPS_IN_ROUND; step++) {
      if (round % 2 === 1 && step === STEPS_IN_ROUND / 2) await world.restartHost()
      // Leave out sleep, the last of these troubles, in the first rounds. It makes the client read everything
      // again, which would hide the effects of the others.
      const kinds = round < 4 ? Object.values(trouble).slice(0, -1) : Object.values(trouble)
      const act: () => unknown = chance(0.25) ? pick(kinds) : pick(Object.values(work).slice(1))
      await act()
      await wait(below(60))
    }
    Object.assign(proxy, { answerDelayMs: 0, answersToLose: 0, eventsToSkip: 0 })
    // A window only notices a missed event when the next one arrives, so cause one here. A change of the
    // settings doesn't affect threads, so it can't hide errors in them.
    await host.client.post('/api/settings', {})
    await allAnswered()
    await expectSameAsHost()
  }
  for (const threadId of threadIds) if (!client.isShown(threadId)) client.toggleThread(threadId)
  await expectSameAsHost()
  for (const threadId of threadIds) {
    const texts = sent.flatMap((each) => (each.threadId === threadId ? each.text : [])).sort()
    await vi.waitFor(async () => expect(await textsAtHost(threadId)).toEqual(texts))
  }

  async function textsAtHost(threadId: string): Promise<string[]> {
    const said = (await world.hostItems(threadId)).join('\n').match(/user_message.*?message \d+\./g) ?? []
    const texts = said.map((line) => line.match(/message \d+\./)![0])
    // Messages that were queued when the host restarted stay in the queue until the user sends them. The host
    // has received them as well, so add them to the others.
    const queue = await host.client.call<FollowUpQueue | null>('getThreadFollowUpQueue', { threadId })
    texts.push(...(queue?.items ?? []).map(({ prompt }) => prompt.match(/message \d+\./)![0]))
    return texts.sort()
  }

  async function expectSameAsHost(): Promise<void> {
    const isBusy = async () =>
      (await world.hostRows()).some((row) => row.includes('working') || row.includes('launching'))
    await expect.poll(isBusy).toBe(false)
    // Read the host's state again on each attempt, because it still changes: a thread with queued messages is
    // idle for a moment before it continues.
    await vi.waitFor(async () => {
      const rows = await world.hostRows()
      expect(client.rows()).toEqual(rows)
    })
    for (const threadId of threadIds.filter((id) => client.isShown(id))) {
      await vi.waitFor(async () => {
        const items = await world.hostItems(threadId)
        expect(client.items(threadId)).toEqual(items)
      })
    }
  }
}
