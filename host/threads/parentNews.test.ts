import { afterAll, beforeAll, expect, it } from 'vitest'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'

let host: TestHost
beforeAll(async () => {
  host = await startTestHost()
})
afterAll(() => host.stop())

/** What a side chat sends of a parent conversation with these items. */
function snapshot(...items: string[]) {
  let text = 'Snapshot:'
  const ends = items.map((item) => ({ id: item, end: (text += `\n\n${item}`).length }))
  return { conversationSnapshot: { text, ends } }
}

it('sends a side chat only what is new in its parent thread, and everything to a new session', async () => {
  const thread = await driveThread(host.client, script({ echo: true }), {
    userMessageItemId: 'm1',
    clientContext: snapshot('Bake rye', 'Done'),
  })
  async function heard() {
    await thread.until('finished')
    const told = (await thread.lines()).at(-1) ?? ''
    return ['Bake rye', 'Done', 'Add salt', 'Salted'].filter((item) => told.includes(item))
  }
  const ask = (id: string, ...items: string[]) =>
    thread.post('send', {
      prompt: script({ echo: true }),
      config,
      userMessageItemId: id,
      clientContext: snapshot(...items),
    })
  expect(await heard()).toEqual(['Bake rye', 'Done'])
  await ask('m2', 'Bake rye', 'Done', 'Add salt')
  await expect.poll(heard).toEqual(['Add salt'])
  await ask('m3', 'Bake rye', 'Done', 'Add salt')
  await expect.poll(heard).toEqual([])
  await ask('m4', 'Bake rye', 'Done', 'Add salt', 'Salted')
  await expect.poll(heard).toEqual(['Salted'])
  await thread.post('checkpoint-revert', { checkpointItemId: 'm4', operationKey: 'k' })
  await thread.restart({
    prompt: script({ echo: true }),
    userMessageItemId: 'm5',
    clientContext: snapshot('Bake rye', 'Done', 'Add salt', 'Salted'),
  })
  await expect.poll(heard).toEqual(['Bake rye', 'Done', 'Add salt', 'Salted'])
})
