/*
 * Checks how the palette ranks threads and commands, how it orders and cuts its sections, and how
 * a file query is split into path and line. Most cases run the real ranking and section functions
 * over a small set of threads and commands, and compare only the keys of the rows.
 */
import { expect, it } from 'vitest'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { prepareSearchQuery } from '../search/searchMatching.ts'
import { buildPaletteSections, rankPaletteCommands, rankPaletteThreads } from './paletteRanking.ts'
import type { PaletteScope } from './paletteResults.ts'
import { readFilePlace } from './useFileSearchResults.ts'

const projects = new Map([['shop', { id: 'shop', name: 'Bakery' } as Project]])
/**
 * `day` must be a single digit, because it is put after a fixed zero and dates are compared as
 * text.
 */
const thread = (title: string, day: number, more?: Partial<Thread>) =>
  ({ id: title, title, projectId: 'shop', updatedAt: `2026-03-0${day}`, ...more }) as Thread
/**
 * The archived thread and the one without a known project have the latest date, so they would lead
 * the recent threads if the ranking didn't drop them.
 */
const threads = [
  ...[1, 2, 3, 4, 5].map((day) => thread(`Mend the cart ${day}`, day)),
  thread('Starred', 1, { starred: true }),
  thread('Archived cart', 9, { archived: true }),
  thread('Stray cart', 9, { projectId: 'gone' }),
]
/**
 * The ids decide the kind: the tests expect `script.cart.run` among the actions and `script.cart`
 * among the commands. The hidden command has the exact title 'Cart', so it would show up if
 * `showInPalette` were ignored.
 */
const commands = [
  { id: 'script.cart.run', title: 'Cart tests' },
  { id: 'script.cart', title: 'Show a cart' },
  { id: 'hidden', title: 'Cart', showInPalette: false },
].map((command) => ({ ...command, group: 'Shop', run() {} }))

/**
 * Returns one list of keys per section. Keys of the cart threads shrink to their day, so `5` means
 * 'Mend the cart 5'. The three empty categories never give a section.
 */
function keysOf(text: string, scope: PaletteScope): string[][] {
  const query = prepareSearchQuery(text)
  const sections = buildPaletteSections(scope, {
    threads: rankPaletteThreads(threads, projects, query),
    commands: rankPaletteCommands(commands, query, 'command'),
    actions: rankPaletteCommands(commands, query, 'action'),
    messages: [],
    settings: [],
    files: [],
  })
  return sections.map(({ results }) => results.map(({ key }) => key.replace('thread:Mend the cart ', '')))
}

it('lists a few starred and recent threads before the user types anything', () => {
  // Six threads pass the filter. The starred one leads although its date is the oldest. In 'all',
  // the cap of 5 cuts off day 1 and adds the 'more' row.
  expect(keysOf('', 'all')[0]).toEqual(['thread:Starred', '5', '4', '3', '2', 'more:threads'])
  expect(keysOf('', 'threads')).toEqual([['thread:Starred', '5', '4', '3', '2', '1']])
})

it('shows the section with the best match first', () => {
  // Exactly five threads match, which equals the cap, so no 'more' row follows. Their titles match
  // equally well, and the newest comes first.
  expect(keysOf('cart', 'all')).toEqual([
    ['action:script.cart.run'],
    ['command:script.cart'],
    ['5', '4', '3', '2', '1'],
  ])
})

it('finds a slash command only by its name, because Enter would send it to the agent', () => {
  const compact = {
    id: 'chat.command.compact',
    title: '/compact',
    subtitle: 'Free up context inside a long chat',
    keywords: ['compact', 'Free up context inside a long chat'],
    group: 'Slash commands',
    run() {},
  }
  const finds = (text: string) =>
    rankPaletteCommands([compact], prepareSearchQuery(text), 'command').length > 0
  // The last three texts occur in the subtitle, the keywords, the group or the id, but not in the
  // title. 'side chat' would match through 'inside' and 'chat'.
  expect(['compact', '/comp', 'side chat', 'command', 'long'].map(finds)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ])
})

// Quotes, brackets, a leading `./` and a column number are all dropped. Only the path and the line
// remain.
it.each([
  ['src/cart.ts:12', { path: 'src/cart.ts', line: 12 }],
  ['`./src/cart.ts:12`', { path: 'src/cart.ts', line: 12 }],
  ['(src/cart.ts:12:3)', { path: 'src/cart.ts', line: 12 }],
  ['src/cart.ts:12:3', { path: 'src/cart.ts', line: 12 }],
])('reads %j as the file and line %j', (query, place) => {
  expect(readFilePlace(query)).toEqual(place)
})

it('does not read a time in the query as a line number', () => {
  // `toEqual` ignores undefined properties, so this passes whether `line` is missing or undefined.
  expect(readFilePlace('notes 12:30 pm')).toEqual({ path: 'notes 12:30 pm' })
})
