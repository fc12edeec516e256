import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { PRACTICE_AGENT_KIND } from '../host/agents/practiceAgent.ts'
import { startTestHost, type TestHost } from '../host/testing/startTestHost.ts'
import { HOME_PROJECT_ID } from '../renderer/contracts/records/projects/project.ts'
import { PAIRING_LINK_KEYS } from '../renderer/contracts/wire/names.ts'
import { RemoteHostClient } from '../renderer/runtime/client/remoteHostClient.ts'

/* Checks that the client's schemas accept the answers of a real host. */

let host: TestHost
let client: RemoteHostClient
let folder: string
beforeAll(async () => {
  host = await startTestHost()
  folder = await mkdtemp(join(tmpdir(), 'quorvane-project-'))
  const credential = new URLSearchParams(new URL(host.pairingLink()).hash.slice(1)).get(
    PAIRING_LINK_KEYS.token,
  )
  const grant = await new RemoteHostClient(host.address).exchangePairingCredential({
    credential: credential!,
  })
  client = new RemoteHostClient(host.address, grant.accessToken)
})
afterAll(async () => {
  await host.stop()
  await rm(folder, { recursive: true })
})

const config = { model: 'quick' }

async function createThread(title: string): Promise<string> {
  const threadId = randomUUID()
  await client.sendThreadCommand(
    { kind: 'create', threadId, projectId: HOME_PROJECT_ID, agentKind: PRACTICE_AGENT_KIND, config, title },
    { commandId: randomUUID() },
  )
  return threadId
}

it('a client can pair and load the initial data of a window', async () => {
  const environment = await client.environment()
  expect(environment.auth.scopes).toContain('session:operate')
  expect((await client.agentStatuses({ omitSlashCommands: true })).windows.map(({ kind }) => kind)).toContain(
    PRACTICE_AGENT_KIND,
  )
  expect((await client.snapshot({ threadListPageLimit: 100 })).projects).toMatchObject([
    { id: HOME_PROJECT_ID },
  ])
  const settings = await client.settings()
  expect(await client.updateSettings({ prMergeMethod: 'merge' })).toEqual({
    ...settings,
    prMergeMethod: 'merge',
  })
})

it("doesn't add the same folder as a project twice", async () => {
  const command = { kind: 'add-existing', path: folder } as const
  const added = await client.projectCommand(command, { commandId: 'add' })
  const again = await client.projectCommand(command, { commandId: 'add-again', result: 'bounded' })
  expect(again).toEqual({ project: added.project, created: false })
})

it('lists all threads in pages without gaps or duplicates, even if threads are added meanwhile', async () => {
  const created: string[] = []
  for (let index = 0; index < 25; index += 1) created.push(await createThread(`Thread ${index}`))

  for (const options of [
    { mode: 'inventory' },
    { order: 'manual' },
    { order: 'updated' },
    { order: 'created' },
  ] as const) {
    const seen: string[] = []
    let page = await client.boundedThreadListPage({ ...options, limit: 7 })
    while (true) {
      expect(page.negotiation).toBe('bounded')
      seen.push(...(page.page.threads ?? []).map(({ id }) => id))
      await createThread('Came later')
      if (!page.page.nextCursor) break
      page = await client.boundedThreadListPage({
        ...options,
        limit: 7,
        cursor: page.page.nextCursor,
        after: page.page,
      })
    }
    expect(new Set(seen).size).toBe(seen.length)
    expect(created.filter((id) => !seen.includes(id))).toEqual([])
  }
  const membership = await client.boundedCatalogMembership({
    threadIds: [created[0]!, 'gone'],
    projectIds: ['gone'],
  })
  expect(membership).toMatchObject({ existingThreadIds: [created[0]], existingProjectIds: [] })
})

it('reads a conversation as a whole, in parts and as events, and finds it by search', async () => {
  const threadId = await createThread('Talk')
  for (const prompt of ['files', 'hello there', 'tour']) {
    await client.startThread({
      threadId,
      projectLocation: { kind: 'posix', path: folder },
      agentKind: PRACTICE_AGENT_KIND,
      config,
      prompt,
      userMessageItemId: `user-${prompt}`,
    })
    await expect.poll(async () => (await client.threadHistory(threadId)).thread.status).toBe('finished')
  }
  const whole = await client.threadHistory(threadId)
  const newest = await client.boundedThreadHistory(threadId, {
    historyCache: true,
    compactDetails: true,
    completedTurnsLimit: 1,
    targetTimelineEntryCount: 2,
  })
  const items = [...newest.page.runtimeItems!]
  let { runtimeNextCursor: cursor } = newest.page
  while (typeof cursor === 'number') {
    const older = await client.boundedThreadHistoryItems({
      threadId,
      limit: 2,
      beforePosition: cursor,
      after: newest.page,
    })
    items.unshift(...older.page.items!)
    cursor = older.page.nextCursor!
  }
  expect(items.map(({ id }) => id)).toEqual(whole.runtimeItems.map(({ id }) => id))
  expect(await client.threadCompletedTurns(threadId)).toHaveLength(3)
  expect((await client.threadPromptIndex(threadId)).prompts.map(({ text }) => text)).toEqual([
    'files',
    'hello there',
    'tour',
  ])
  expect(await client.threadHistoryItem(threadId, items[0]!.id)).toEqual(whole.runtimeItems[0])

  const cached = { ...newest.page, revision: newest.page.historyCache!.revision } as never
  const unchanged = await client.boundedThreadHistory(threadId, { historyCache: cached })
  expect(unchanged.page.historyCache).toMatchObject({ unchanged: true })
  const { kind } = await client.resumeThreadHistory(threadId, whole.runtimeResumeCursor!, {
    afterSeq: whole.snapshotSeq,
  })
  expect(kind).toBe('events')

  const found = await client.searchConversations({ query: 'hello THERE' })
  expect(found.entries).toMatchObject([{ threadId, itemId: 'user-hello there', title: 'Talk' }])
})
