/*
 * Checks that the client's list of threads ends up equal to the host's after failures, changes
 * during a read and a skipped event. Changes are made through the host's own client, so the window
 * has to learn of them over the connection. The proxy in between refuses credentials, delays
 * answers, drops events and records requests. The tests share one world and run in order.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { PRACTICE_AGENT_KIND } from '../../../host/agents/practiceAgent.ts'
import { getManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { openRecoveryWorld, type RecoveryWorld } from '../testing/openRecoveryWorld.ts'
import { workThroughTroubles } from '../testing/workThroughTroubles.ts'

let world: RecoveryWorld
beforeAll(async () => {
  world = await openRecoveryWorld('desktop')
})
afterAll(() => world.close())

const commandElsewhere = (threadId: string, command: object) =>
  world.host.client.post(`/api/threads/${threadId}/command`, command)

async function createElsewhere(): Promise<string> {
  const threadId = randomUUID()
  const thread = { projectId: world.projectId, agentKind: PRACTICE_AGENT_KIND, config: { model: 'quick' } }
  await commandElsewhere(threadId, { kind: 'create', title: 'Elsewhere', ...thread })
  return threadId
}

it('shows the same threads as the managed host after each failure, and sends each message once', async () => {
  const passing: string[] = []
  await workThroughTroubles(world, {
    async refuseCredentials() {
      const pairings = () => world.proxy.requests.filter((request) => request === 'POST /oauth/token').length
      await expect.poll(getManagedLoopbackHost).not.toBeNull()
      // Both values are taken before the refusal. Afterwards, the client must have a connection
      // that is neither missing nor the old one, and must have requested another token for it.
      const [before, connection] = [pairings(), getManagedLoopbackHost()]
      world.proxy.refuseCredentials()
      await expect.poll(() => ![null, connection].includes(getManagedLoopbackHost())).toBe(true)
      expect(pairings()).toBeGreaterThan(before)
    },
    async changeCatalog() {
      passing.push(await createElsewhere())
      // Keeps at most two of these threads. The third creation, for example, is followed by the
      // deletion of the first, so the trouble run covers both kinds of change.
      if (passing.length > 2) await commandElsewhere(passing.shift()!, { kind: 'delete' })
    },
  })
}, 600_000)

it("shows the host's current threads even if they changed while the client loaded the list", async () => {
  const { proxy, client } = world
  const threadIds: string[] = []
  // The first page holds at most 100 threads, so this many force the client to read further pages.
  while (threadIds.length < 450) threadIds.push(await createElsewhere())
  await expect.poll(client.rows).toEqual(await world.hostRows())

  // Slow answers leave time to change the list between two pages. The recorded requests are
  // cleared, so that the pattern below matches only a later page of the read that the next
  // deletion causes.
  proxy.answerDelayMs = 200
  proxy.requests.length = 0
  await commandElsewhere(threadIds.pop()!, { kind: 'delete' })
  await expect.poll(() => proxy.requests.join()).toMatch(/mode=inventory[^,]*cursor=/)
  // While the client reads the pages, delete a thread from a page that it has already read. Then create one,
  // which none of these pages contains.
  await commandElsewhere(threadIds[0]!, { kind: 'delete' })
  await createElsewhere()
  await expect.poll(client.rows).toEqual(await world.hostRows())
  proxy.answerDelayMs = 0
})

it('detects a missed event when the next one arrives', async () => {
  const { proxy, client, host } = world
  // Waits until no request was made for 1.5 seconds. A read still under way could otherwise bring
  // the new thread, and the test would pass without the gap being detected.
  for (let known = -1; known !== proxy.requests.length; await new Promise((done) => setTimeout(done, 1500))) {
    known = proxy.requests.length
  }
  proxy.eventsToSkip = 1
  const threadId = await createElsewhere()
  // The client notices the skipped event when the next one arrives, even if that has nothing to do with
  // projects or threads.
  await host.client.call('refreshAgentStatuses', { wslDistros: [] })
  await expect.poll(() => client.rows().join()).toContain(threadId)
})
