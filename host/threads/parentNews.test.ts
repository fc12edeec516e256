import { afterAll, beforeAll, expect, it } from 'vitest'
import { createThreadStateStore } from '../history/threadStateStore.ts'
import { openStore } from '../store/openStore.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import { followParentNews } from './parentNews.ts'

let host: TestHost
beforeAll(async () => {
  host = await startTestHost()
})
afterAll(() => host.stop())

/** What a side chat sends of a parent conversation with these items. Those that end with "…" are still open. */
function snapshot(...said: string[]) {
  let text = 'Snapshot:'
  const items = said.map((item) => {
    const start = (text += '\n\n').length
    text += item
    return { id: item.split(':')[0]!, start, end: text.length, isOpen: item.endsWith('…') }
  })
  return { conversationSnapshot: { text, items } }
}

it('sends only new items of the parent thread to a side chat, but all of them to a new session', async () => {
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

it('repeats an unfinished item in each update to a side chat until it has ended', () => {
  const news = followParentNews(createThreadStateStore(openStore(':memory:')), 'chat')
  function tell(...items: string[]) {
    const { conversationSnapshot } = snapshot(...items)
    const told = news.since('session', conversationSnapshot)?.text.split('\n\n').slice(1)
    news.noteTold('session', conversationSnapshot)
    return told
  }
  tell('Bake', 'Goal: 100 loaves…', 'Mixed')
  expect(tell('Bake', 'Goal: 100 loaves…', 'Mixed', 'Kneaded')).toEqual(['Goal: 100 loaves…', 'Kneaded'])
  expect(tell('Bake', 'Goal: reached', 'Mixed', 'Kneaded')).toEqual(['Goal: reached'])
  expect(tell('Bake', 'Goal: reached', 'Mixed', 'Kneaded')).toBeUndefined()
})
