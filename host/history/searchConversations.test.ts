/*
 * Runs real searches on an in-memory database, so that indexing, matching and excerpts are tested
 * together. The helpers insert finished timeline items directly, and the next search indexes them
 * before it looks for matches. All tests share one store that isn't emptied in between, so a
 * test's query must not match messages from earlier tests.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { HostContext } from '../hostContext.ts'
import { openStore, type Store } from '../store/openStore.ts'
import { searchConversations } from './searchConversations.ts'

let store: Store
beforeAll(() => {
  store = openStore(':memory:')
})
afterAll(() => store.close())

/**
 * Knows every thread and project it is asked for, so a search drops no row for lack of either.
 */
const catalog = {
  thread: (id: string) => ({ id, projectId: 'p', title: id, archived: false }),
  project: () => ({ name: 'P' }),
}
let said = 0
/**
 * The state has to be 'completed', because indexing skips other items. The counter gives each item
 * its own position and id.
 */
function add(type: string, payload: object, streams: object): void {
  said += 1
  store
    .prepare(
      `INSERT INTO items (thread_id, position, id, type, state, payload, streams)
       VALUES ('t', ?, ?, ?, 'completed', ?, ?)`,
    )
    .run(said, `i${said}`, type, JSON.stringify(payload), JSON.stringify(streams))
}
const say = (text: string) => add('assistant_message', {}, { assistant_text: text })
const search = (query: string, cursor: string | null = null) =>
  searchConversations({ store, catalog } as unknown as HostContext, {
    query,
    cursor,
  })

it('finds all messages that contain the words, newest first and in pages', async () => {
  for (let index = 1; index <= 1200; index += 1)
    say(index % 20 === 0 ? `Costs 5% of C:\\Work "${index}"` : 'no')
  // The lone quotation mark contains no letter or digit, so it is dropped from the index query
  // instead of breaking it.
  const first = await search('5% OF c:\\work "')
  const second = await search('5% OF c:\\work "', first.nextCursor)
  // The ids equal the loop's numbers only while this test is the first to add messages.
  const found = [...first.entries, ...second.entries].map(({ itemId }) => Number(itemId.slice(1)))
  expect(found).toEqual(Array.from({ length: 60 }, (_, index) => 1200 - index * 20))
  // 60 matches fill exactly two pages of 30. The second query finds no 31st row, so there is no
  // further cursor.
  expect(second.nextCursor).toBeNull()
})

it.each([
  ['words in any order, even if the last one is incomplete', 'the tide tables of the harbour', 'harbour tab'],
  ['Cyrillic text in any case', 'Сказал: Привет, мир', 'привет'],
  ['accented words without their accents', 'Das Café überprüfen', 'cafe uberprufen'],
  ['"ß" when searching for "ss"', 'Die Straße nach Bern', 'strasse bern'],
  ['"ss" when searching for "ß"', 'Die Gasse nach Basel', 'Gaße'],
  ['a word in a language without spaces', '请检查购物车的价格', '购物车'],
  ['a name after a Japanese word', 'サーバーAPIの設計', 'api'],
  ['function names in code', 'call addToCart(lines) first', 'addtocart'],
])('finds %s', async (_name, text, query) => {
  say(text)
  // These texts are short enough to fit around the match, so the excerpt is the whole text without
  // ellipses.
  expect((await search(query)).entries.map(({ excerpt }) => excerpt)).toEqual([text])
})

it("finds the user's answers to questions", async () => {
  const questions = [
    { question: 'Which halls?', selected: [{ label: 'The first' }], customAnswer: 'And Lübeck' },
  ]
  add('question_answer', { questions }, {})
  expect((await search('lubeck')).entries).toMatchObject([{ excerpt: 'Which halls? The first And Lübeck' }])
})

it('finds a plan that an agent proposed, but no other tool calls', async () => {
  add('tool_call', { name: 'ExitPlanMode', args: { plan: '1. Dredge the **basin**' } }, {})
  const refused = { status: 'error', result: 'Write the plan to its file first.' }
  // Passes the index's filter by tool name just like the accepted plan, so its text has to be left
  // out afterwards.
  add('tool_call', { name: 'ExitPlanMode', args: { plan: 'The basin, unseen' }, ...refused }, {})
  add('tool_call', { name: 'Read', args: { plan: 'the basin' }, result: 'the basin' }, {})
  expect((await search('basin')).entries).toMatchObject([{ excerpt: '1. Dredge the basin' }])
})

it('finds words in a language without spaces as a whole, not by their single characters', async () => {
  // The first text has both characters, but apart. The query requires them to be adjacent.
  for (const text of ['修改配置和颜色', '配色方案']) say(text)
  expect((await search('配色')).entries.map(({ excerpt }) => excerpt)).toEqual(['配色方案'])
})

it.each([
  ['accents', 'zurich', 'Zürich'],
  ['punctuation', '(tram) "zoo', 'tram'],
])('shows an excerpt around a match that has other %s than the query', async (_name, query, place) => {
  // The 500 characters in front matter: if the match weren't located, the excerpt would show only
  // the beginning of the text.
  say(`${'word '.repeat(100)} The tram to the zoo of Zürich`)
  const [found] = (await search(query)).entries
  expect(found!.excerpt).toContain(place)
})

it('finds the first word after a picture', async () => {
  const picture = { kind: 'image', path: '/tmp/stop.png', name: 'stop.png', source: 'attachment' }
  add('user_message', { content: [picture, { kind: 'text', text: 'Repaint it' }] }, {})
  // The line break after the picture's name keeps "Repaint" a separate word, and the excerpt shows
  // it as a space.
  expect((await search('repaint')).entries.map(({ excerpt }) => excerpt)).toEqual(['@stop.png Repaint it'])
})

it('shows excerpts without Markdown, except for marks in the query and asterisks in paths', async () => {
  say('## Fruit\n**Plums:** take `src/**/*.ts`, see [the docs](https://example.com/plums)')
  const excerptFor = async (query: string) => (await search(query)).entries[0]!.excerpt
  expect(await excerptFor('plums: take')).toBe('Fruit Plums: take src/**/*.ts, see the docs')
  // The address is missing from the plain text, so the excerpt falls back to the Markdown source.
  expect(await excerptFor('example.com')).toContain('[the docs](https://example.com/plums)')
})

it('distinguishes C++ from C#, and treats a word before a punctuation mark as complete', async () => {
  for (const text of ['Port it to C++ now', 'Port it to C# now', 'Cover the cases', 'Is it C++?']) say(text)
  const found = async (query: string) => (await search(query)).entries.map(({ excerpt }) => excerpt)
  expect(await found('c++')).toEqual(['Is it C++?', 'Port it to C++ now'])
  expect(await found('C# port')).toEqual(['Port it to C# now'])
  // A query word that ends in a punctuation mark isn't searched as a prefix, so "cove." doesn't
  // match "Cover".
  expect(await found('cove.')).toEqual([])
})

it("doesn't find internal field names, or text that was deleted or replaced", async () => {
  expect((await search('assistant_text')).entries).toEqual([])
  say('a password')
  // This search also puts the text into the index, so the update below changes a message that was
  // already indexed.
  expect((await search('password')).entries).toHaveLength(1)
  store.prepare('UPDATE items SET streams = ? WHERE id = ?').run('{"assistant_text":"a word"}', `i${said}`)
  expect((await search('password')).entries).toEqual([])
  store.prepare('DELETE FROM items WHERE id = ?').run(`i${said}`)
  // If the new row takes over the deleted row's key, words left in the index would be attributed
  // to it.
  say('another')
  expect((await search('a word')).entries).toEqual([])
})
