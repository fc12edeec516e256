import { afterAll, beforeAll, expect, it } from 'vitest'
import { driveThread, script } from '../testing/driveThread.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'

let host: TestHost
beforeAll(async () => {
  host = await startTestHost()
})
afterAll(() => host.stop())

/** Returns the number of the host's newest event, as a window that is up to date reports it. */
async function seenNow() {
  const { snapshotSeq: seq, snapshotEpoch: epoch } = await host.client.get<{
    snapshotSeq: number
    snapshotEpoch: string
  }>('/api/snapshot')
  return { epoch, seq }
}

it.each([
  ['a revert', 'checkpoint-revert', { checkpointItemId: 'm1', operationKey: 'k' }],
  ['a deletion', 'command', { kind: 'delete' }],
  ['archiving', 'command', { kind: 'archive' }],
])(
  'refuses %s if another device has continued the thread since the user last saw it',
  async (_name, action, request) => {
    const thread = await driveThread(host.client, script({ say: 'Yes?' }), { userMessageItemId: 'm1' })
    await thread.until('finished')
    const asSeen = await seenNow()
    await thread.send(script({ say: 'Done.' }))
    await thread.until('finished')
    const before = await thread.lines()
    await expect(thread.post(action, { ...request, asSeen })).rejects.toMatchObject({ code: 'overtaken' })
    expect(await thread.lines()).toEqual(before)
    await thread.post(action, { ...request, asSeen: await seenNow() })
  },
)

it('refuses to delete a thread with a queued message that the user has not seen yet', async () => {
  const thread = await driveThread(host.client, script({ ask: 'May I?' }))
  await thread.until('needs_approval')
  const asSeen = await seenNow()
  const { threadId } = thread
  await host.client.call('queueThreadFollowUp', { threadId, prompt: 'Then this', config: { model: 'm' } })
  await expect(thread.post('command', { kind: 'delete', asSeen })).rejects.toMatchObject({
    code: 'overtaken',
  })
  await thread.post('command', { kind: 'delete', asSeen: await seenNow() })
})

it('refuses to delete a thread with unseen messages even after the host was restarted', async () => {
  const thread = await driveThread(host.client, script({ say: 'Yes?' }))
  await thread.until('finished')
  const asSeen = await seenNow()
  await thread.send(script({ say: 'Done.' }))
  await thread.until('finished')
  const asSeenLater = await seenNow()
  await host.restart()
  await host.restart()
  await expect(thread.post('command', { kind: 'delete', asSeen })).rejects.toMatchObject({
    code: 'overtaken',
  })
  await thread.post('command', { kind: 'delete', asSeen: asSeenLater })
})

it('archives and deletes a thread if only other threads have changed, also after a restart', async () => {
  const [ours, other] = await Promise.all([1, 2].map(() => driveThread(host.client, script({ say: 'Yes?' }))))
  await Promise.all([ours!.until('finished'), other!.until('finished')])
  const asSeen = await seenNow()
  await other!.send(script({ say: 'Done.' }))
  await ours!.post('command', { kind: 'archive', asSeen })
  await host.restart()
  await ours!.post('command', { kind: 'delete', asSeen })
  await expect(ours!.history()).rejects.toMatchObject({ status: 404 })
})
