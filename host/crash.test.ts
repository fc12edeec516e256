import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { HOME_PROJECT_ID } from '../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../renderer/contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../renderer/contracts/records/threads/threadSnapshot.ts'
import { PRACTICE_AGENT_KIND } from './agents/practiceAgent.ts'
import { driveThread, script } from './testing/driveThread.ts'
import { readConversation } from './testing/readHistory.ts'
import { startHostProcess } from './testing/startHostProcess.ts'
import { createTestClient, type TestClient } from './testing/testClient.ts'

let dataDir: string
beforeAll(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'quorvane-crash-'))
})
afterAll(() => rm(dataDir, { recursive: true, force: true }))

const ROUNDS = 4
const FLOOD = 'script [{"flood": 1000000, "text": "more "}]'

it('the host keeps everything that it acknowledged or showed, even if it is killed at any moment', async () => {
  const threadId = randomUUID()
  const epochs = new Set<string>()
  let client: TestClient | undefined
  let shown = 0

  for (let round = 0; round <= ROUNDS; round += 1) {
    const host = await startHostProcess(dataDir)
    // Pair only once, since the tokens must survive a crash.
    client ??= await createTestClient(host.address, host.credential)
    client.address = host.address
    if (round > 0) {
      const history = await client.get<ThreadSnapshot>(`/api/threads/${threadId}/history`)
      expect(history.thread).toMatchObject({
        status: 'inactive',
        interruptedTurn: { reason: 'host_stopped' },
      })
      expect(history.completedTurns).toHaveLength(round)
      expect(history.runtimeItems.every(({ state }) => state === 'completed')).toBe(true)
      const conversation = await readConversation(client, threadId)
      expect(conversation.filter((line) => line === `user: ${FLOOD}`)).toHaveLength(round)
      expect(conversation.at(-1)!.length).toBeGreaterThanOrEqual(Math.min(shown, 1_000_000))
    }

    const socket = await client.connect()
    const ready = await socket.next((frame) => frame.type === 'ready')
    if (ready.type === 'ready') epochs.add(ready.epoch ?? '')
    const turn = { config: { model: 'quick' }, agentKind: PRACTICE_AGENT_KIND, prompt: FLOOD }
    const command = {
      kind: 'start',
      projectId: HOME_PROJECT_ID,
      userMessageItemId: `message-${round}`,
      ...turn,
    }
    await client.post(`/api/threads/${threadId}/command`, command, { commandId: `round-${round}` })
    // Wait until the agent works on the message. Otherwise, the host would report it as not sent after the
    // crash.
    await socket.next((frame) => JSON.stringify(frame).includes('more more '))
    await wait(Math.random() * 300)
    shown = shownText(socket.frames)
    await host.kill()
  }
  expect(epochs.size).toBe(ROUNDS + 1)
})

function shownText(frames: readonly unknown[]): number {
  return (JSON.stringify(frames).match(/more /g) ?? []).length * 'more '.length
}

it('the host executes a repeated command only once, also after a restart', async () => {
  const threadId = randomUUID()
  const first = await startHostProcess(dataDir)
  const client = await createTestClient(first.address, first.credential)
  const start = () =>
    client.post(
      `/api/threads/${threadId}/command`,
      {
        kind: 'start',
        projectId: HOME_PROJECT_ID,
        agentKind: 'none',
        config: { model: 'm' },
        prompt: 'Once',
      },
      { commandId: `thread-start:${threadId}` },
    )
  const rename = (title: string) =>
    client.post(`/api/threads/${threadId}/command`, { kind: 'rename', title }, { commandId: 'rename-1' })
  const answers = await Promise.all([start(), start(), start()])
  await rename('Before')
  await rename('Never')
  await first.kill()

  const second = await startHostProcess(dataDir)
  client.address = second.address
  answers.push(await start())
  await rename('Never')
  expect(new Set(answers.map((answer) => JSON.stringify(answer)))).toHaveProperty('size', 1)
  const { threads } = await client.get<{ threads: Thread[] }>('/api/snapshot')
  expect(threads.filter(({ id }) => id === threadId)).toMatchObject([{ title: 'Before' }])
  const conversation = await readConversation(client, threadId)
  expect(conversation.filter((line) => line === 'user: Once')).toHaveLength(1)
  await second.kill()
})

it('the commands of agents end when the host is killed', async () => {
  const host = await startHostProcess(dataDir)
  const client = await createTestClient(host.address, host.credential)
  const thread = await driveThread(client, script({ run: 'echo group=$$; /bin/sleep 60; echo over' }))
  await thread.until('needs_approval')
  await thread.answer('allow')
  const group = async () => Number(/group=(\d+)/.exec((await thread.lines()).join())?.[1])
  await expect.poll(group).toBeGreaterThan(0)
  const id = await group()
  // Ask `ps` whether the command's process group still runs. A signal can't show this, because zombie
  // processes still accept one.
  const running = () =>
    execFileSync('ps', ['-A', '-o', 'pgid=,stat='], { encoding: 'utf8' }).match(
      new RegExp(`^ *${id} +[^Z ]`, 'm'),
    )
  expect(running()).not.toBeNull()
  await host.kill()
  await expect.poll(running).toBeNull()
})
