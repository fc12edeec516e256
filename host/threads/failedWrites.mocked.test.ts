import { randomUUID } from 'node:crypto'
import { expect, it, vi } from 'vitest'
import { HOME_PROJECT_ID } from '../../renderer/contracts/records/projects/project.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { hostForFolders, testRepository } from '../git/testRepository.ts'
import { inCheckoutQueue } from '../git/checkoutQueue.ts'
import type { Store } from '../store/openStore.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { readConversation } from '../testing/readHistory.ts'

/*
 * These tests make a write to the database fail, to check what remains if the host is killed at that moment.
 * A failed write leaves the database in the same state as a kill, but can be timed exactly.
 */

const opened = vi.hoisted(() => ({ store: undefined as Store | undefined }))
vi.mock(import('../store/openStore.ts'), async (importOriginal) => {
  const { openStore } = await importOriginal()
  return { openStore: (file: string) => (opened.store = openStore(file)) }
})

const { host, call } = hostForFolders()

/** Makes inserts fail until the returned function is called. */
function failInserts(table: string, when = 'true'): () => void {
  const run = (sql: string) => void opened.store!.prepare(sql).run()
  run(`CREATE TRIGGER failing BEFORE INSERT ON ${table} WHEN ${when} BEGIN SELECT RAISE(ABORT, 'cut'); END`)
  return () => run('DROP TRIGGER failing')
}

it.each(['queue', 'steer'])(
  "keeps a waiting message (intent: %s) if it can't be stored in the history",
  async (road) => {
    const thread = await driveThread(host().client, script({ ask: 'Wait?' }))
    await thread.until('needs_approval')
    const input = { threadId: thread.threadId, prompt: 'precious', config }
    await (road === 'queue' ? call('queueThreadFollowUp', input) : thread.post('steer/set', input))
    const mend = failInserts('items', "NEW.type = 'user_message'")
    await thread.answer('allow')
    await thread.until('error').finally(mend)
    expect((await thread.history()).followUpQueue).toMatchObject({ items: [{ prompt: 'precious' }] })
  },
)

it.each([
  ['starts the agent', 'command'],
  ['restarts the agent', 'start'],
  ['reaches an idle agent', 'send'],
])(
  'a message that %s runs only once, even if it is sent again after the host failed to store it',
  async (_how, road) => {
    const projectLocation = { kind: 'posix', path: '/' }
    const thread = await driveThread(host().client, script({ say: 'Ready' }))
    await thread.until('finished')
    if (road !== 'send') await thread.post('close')
    const threadId = road === 'command' ? randomUUID() : thread.threadId
    const path = road === 'start' ? '/api/threads/start' : `/api/threads/${threadId}/${road}`
    const common = { kind: 'start', projectId: HOME_PROJECT_ID, agentKind: PRACTICE_AGENT_KIND, config }
    const body = {
      ...common,
      threadId,
      projectLocation,
      userMessageItemId: 'm',
      prompt: script({ say: 'Done' }),
    }
    const send = () => host().client.post(path, body, { commandId: `${threadId}:${road}` })
    const mend = failInserts('command_receipts')
    await expect(send().finally(mend)).rejects.toMatchObject({ status: 500 })
    await send()
    const said = async () =>
      (await readConversation(host().client, threadId)).filter((line) => line.startsWith('agent'))
    await expect.poll(said).toContain('agent: Done')
    await host().client.post(`/api/threads/${threadId}/close`, {})
    expect((await said()).filter((line) => line === 'agent: Done')).toHaveLength(1)
  },
)

it('reports a full disk, and finishes the turn without losing output once there is space', async () => {
  const words = 2000
  const text = 'x'.repeat(100)
  const socket = await host().client.connect()
  const thread = await driveThread(
    host().client,
    script({ say: 'On it' }, { wait: 1000 }, { flood: words, text }),
  )
  const limitPages = (limit: number) => opened.store!.prepare(`PRAGMA max_page_count = ${limit}`).get()
  const told = (text: string) => {
    const isStall = (frame: object) => /history-stalled/.test(JSON.stringify(frame))
    return socket.next((frame) => isStall(frame) && JSON.stringify(frame).includes(text))
  }
  // Wait until the agent has started, since the start would fail on a full disk.
  await expect.poll(thread.lines).toContain('agent: On it')
  // SQLite raises this limit to the current number of pages. So the database can't grow any more, as on a
  // full disk.
  limitPages(1)
  await told('The disk of the host is full.')
  expect((await thread.history()).thread.status).toBe('working')
  limitPages(1_000_000)
  await thread.until('finished')
  await told('null')
  await socket.close()
  expect((await thread.lines()).at(-1)).toHaveLength('agent: On it'.length + words * text.length)
})

it("keeps all output of a working thread when a message to another thread can't be stored", async () => {
  const idle = await driveThread(host().client, script({ say: 'Ready' }))
  await idle.until('finished')
  const words = 20_000
  const busy = await driveThread(host().client, script({ flood: words, text: 'x' }))
  const mend = failInserts('command_receipts')
  try {
    do {
      const sent = host().client.post(
        `/api/threads/${idle.threadId}/send`,
        { prompt: 'Lost', config },
        { commandId: 'c' },
      )
      await expect(sent).rejects.toMatchObject({ status: 500 })
    } while (
      opened
        .store!.prepare("SELECT 1 FROM threads WHERE id = ? AND record ->> 'status' = 'working'")
        .get(busy.threadId)
    )
  } finally {
    mend()
  }
  expect((await busy.lines()).at(-1)).toHaveLength('agent: '.length + words)
  expect(await idle.lines()).not.toContain('user: Lost')
})

it("waits for earlier changes to the checkout before it repeats a revert whose result couldn't be stored", async () => {
  const folder = testRepository({ 'a.md': 'before' })
  const { project } = await host().client.post<{ project: { id: string } }>('/api/projects/command', {
    kind: 'add-existing',
    path: folder.path,
  })
  const thread = await driveThread(host().client, 'edit a.md', {
    projectId: project.id,
    userMessageItemId: 'm',
    config: { ...config, approvalPolicy: 'bypass' },
  })
  await thread.until('finished')
  const ofAgent = folder.read('a.md')!
  expect(ofAgent).not.toBe('before')
  const body = { checkpointItemId: 'm', operationKey: 'k' }
  const revert = () =>
    host().client.post(`/api/threads/${thread.threadId}/checkpoint-revert`, body, { commandId: 'k' })

  const mend = failInserts('command_receipts')
  await expect(revert().finally(mend)).rejects.toMatchObject({ status: 500 })
  const earlierChange = inCheckoutQueue(folder.path, async () => {
    await new Promise((resolve) => setTimeout(resolve, 500))
    folder.write({ 'a.md': ofAgent })
  })
  expect(await revert()).toMatchObject({ outcome: 'completed' })
  await earlierChange
  expect(folder.read('a.md')).toBe('before')
})
