/*
 * Checks the row models in two ways. Recorded event streams are replayed through the app store,
 * and every activity item that results must have a title and readable details. The other tests
 * build small items by hand and compare exact titles, bodies and sections. They call `details()`
 * themselves, as an open row would.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { RuntimeEvent, RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isActivityItem } from '../../../state/conversation/projection/itemPlaces.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { activityRowModel, describeWebSearchCall } from './rowModels.ts'

const recordings = new URL('../../../state/conversation/items/recordings/', import.meta.url)

// Each file in the folder becomes its own test, so a new recording is covered without a change
// here.
test.each(readdirSync(recordings))('every step in %s has a title, and details without raw JSON', (name) => {
  const lines = readFileSync(new URL(name, recordings), 'utf8').trim().split('\n')
  // The file's name replaces the recorded thread id. The store is shared by all tests, and this
  // keeps the items of one recording apart from those of another.
  const events = lines.map((line) => ({ ...(JSON.parse(line) as RuntimeEvent), threadId: name }))
  useAppStore.getState().applyRuntimeEvents(
    name,
    events.filter(({ type }) => /^(item|content)\./.test(type)),
  )

  for (const item of Object.values(useAppStore.getState().runtimeItemsByIdByThread[name]!).filter(
    isActivityItem,
  )) {
    // If an item gets no model, the next line throws, so that also fails the test.
    const model = activityRowModel(item)!
    const { body, sections } = model.details()
    expect(model.title).toMatch(/\w/)
    // `hasDetails` is worked out without calling `details()`, so the two can drift apart. This
    // catches rows that open to nothing and rows that hide their content.
    expect(model.hasDetails).toBe(body !== undefined || sections.some(({ text }) => text))
    expect(sections.filter(({ text }) => /^\s*[[{]\s*"/.test(text))).toEqual([])
  }
})

// A `cd` disappears if it leads to the agent's own folder, with or without a slash at the end. One
// to `/work/tides` or `..` stays, because it changes where the command runs. A line break is shown
// as ↵.
test.each([
  ['cd /work/bakery/ && rm -rf data', 'Run: rm -rf data'],
  ['cd /work/tides && rm -rf data', 'Run: cd /work/tides && rm -rf data'],
  ['cd .. && npm install rye', 'Install packages: cd .. && npm install rye'],
  ['npm test\nrm -rf data', 'Run: npm test ↵ rm -rf data'],
])('in the folder /work/bakery, shows the command %j as %j', (command, title) => {
  const item = { id: 'a', type: 'command_execution', state: 'completed', payload: { command }, streams: {} }
  expect(activityRowModel(item as RuntimeItem, { kind: 'posix', path: '/work/bakery' })?.title).toBe(title)
})

test('shows what a setup script prints, without its command, which may contain keys', () => {
  const payload = { name: 'setup', title: 'Setup', turnIndependent: true }
  const item = { id: 'a', type: 'command_execution', state: 'completed', payload } as const
  // There is no command in the payload, so the body has no `$` line, and the line break after
  // `milled` is trimmed.
  const printed = activityRowModel({ ...item, streams: { command_output: 'milled\n' } })!
  expect([printed.title, printed.details().body]).toEqual([
    'Setup',
    expect.objectContaining({ text: 'milled' }),
  ])
  expect(activityRowModel({ ...item, streams: {} })!.hasDetails).toBe(false)
})

test("shows a server's answer as text, even if it is JSON inside JSON", () => {
  // The text of the block is taken out first. Because it begins with `{`, it is then parsed and
  // written as indented names and values.
  const result = { content: [{ type: 'text', text: '{"issues":[{"id":42,"title":"Too fast"}]}' }] }
  const payload = { name: 'mcp__tracker__find', args: { text: 'retry' }, result }
  const model = activityRowModel({
    id: 'a',
    type: 'mcp_tool_call',
    state: 'completed',
    payload,
    streams: {},
  })!
  expect(model.details().sections.map(({ text }) => text)).toEqual([
    'text: retry',
    'issues:\n  - id: 42\n    title: Too fast',
  ])
})

// The first two headings are followed by an empty line or by the end of the text. `# Reads the
// cart.` is followed by code, so it counts as a comment. The 19 digits of the id would be rounded
// by JSON.parse, so they must come through unchanged, and the same digits inside a string must not
// get extra quotes.
test.each([
  ['# Results\n\nAll well.', 'Markdown'],
  ['Two hits:\n## One', 'Markdown'],
  ['# Reads the cart.\nimport json\n\nprint(1)', 'plain text'],
  ['{"id":1234567890123456789,"text":"at 1234567890123456789"}', 'plain text'],
])('renders the tool result %j as %s', (text, format) => {
  const payload = { name: 'mcp__tracker__find', result: { content: [{ type: 'text', text }] } }
  const model = activityRowModel({
    id: 'a',
    type: 'mcp_tool_call',
    state: 'completed',
    payload,
    streams: {},
  })!
  const shown = text.startsWith('{') ? 'id: 1234567890123456789\ntext: at 1234567890123456789' : text
  expect(model.details().sections.at(-1)).toMatchObject({
    text: shown,
    renderAsMarkdown: format === 'Markdown',
  })
})

// Without a pattern, `find_in_page` falls back to opening the page. The name `WebSearch` is
// generic, so it isn't shown as what was searched for.
test.each<[RuntimePayload, string]>([
  [{ action: 'find_in_page', pattern: 'rye' }, 'Find: "rye"'],
  [{ action: 'find_in_page', url: 'https://a.test' }, 'Open page: https://a.test'],
  [{ queries: ['rye', 'spelt'] }, 'Search the web: rye · spelt'],
  [{ name: 'WebSearch', args: { query: 'rye' } }, 'Search the web: rye'],
  [{ name: 'WebSearch' }, 'Search the web'],
])('shows the web search %j as %j', (payload, title) => {
  expect(describeWebSearchCall(payload).title).toBe(title)
})
