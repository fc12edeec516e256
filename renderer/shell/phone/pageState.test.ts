/*
 * Checks how a phone's trail grows, shrinks and is restored from history entries. Names from
 * SCREENS stand for visits, which followTrail takes one by one from an empty trail. Results are
 * compared mostly as route keys, so a failure reads as a path.
 */
import { expect, it } from 'vitest'
import {
  followTrail,
  leaveScreen,
  type MobilePageHistoryState,
  parseMobilePageState,
  routeKey,
  type Trail,
} from './pageState.ts'

const SCREENS: Record<string, MobilePageHistoryState> = {
  home: {},
  a: { view: { kind: 'thread', threadId: 'a' } },
  b: { view: { kind: 'thread', threadId: 'b' } },
  draft: { view: { kind: 'draft', projectId: 'p' } },
  notes: { page: 'notes' },
  settings: { page: 'settings' },
  list: { page: 'settings', level: 1 },
  inList: { page: 'settings', level: 2 },
  sheet: { covers: 1, view: { kind: 'thread', threadId: 'a' } },
  question: { covers: 2, view: { kind: 'thread', threadId: 'a' } },
}

// Opening `inList` straight from `a` makes followTrail recurse through levels 1 and 0, hence three
// settings entries. `draft a` keeps no draft, because a new view drops the draft it came from.
it.each([
  ['a notes', 'thread:a page:notes'],
  ['a notes a', 'thread:a'],
  ['a notes b', 'thread:a thread:b'],
  ['a b a', 'thread:a'],
  ['a sheet a', 'thread:a'],
  ['a sheet question', 'thread:a covers:1 covers:2'],
  ['a sheet question sheet', 'thread:a covers:1'],
  ['a sheet question notes', 'thread:a page:notes'],
  ['a sheet notes', 'thread:a page:notes'],
  ['a notes sheet b', 'thread:a thread:b'],
  ['draft a', 'thread:a'],
  ['draft notes', 'draft:p page:notes'],
  ['a settings list inList list', 'thread:a page:settings page:settings:1'],
  ['a settings inList list settings', 'thread:a page:settings'],
  ['a inList', 'thread:a page:settings page:settings:1 page:settings:2'],
  ['a b notes home', ''],
])('after visiting "%s" the way back is "%s"', (visited, way) => {
  const trail = visited.split(' ').reduce<Trail>((held, name) => followTrail(held, SCREENS[name]!), [])
  expect(trail.map(routeKey).join(' ')).toBe(way)
})

it('leaves a page together with its subpages', () => {
  // `inList` has a level, so the cut is at index 1, the first settings entry. `notes` has none, so
  // just the last entry goes.
  const { a, settings, list, inList, notes } = SCREENS
  expect(leaveScreen([a!, settings!, list!, inList!])).toEqual([a])
  expect(leaveScreen([a!, notes!])).toEqual([a])
})

// An invalid field is dropped alone and the view survives, but project settings without an id
// discard the view too.
it.each([
  ['invalid', 7, 'home'],
  ['of an unknown page', { page: 'games', ...SCREENS.a }, 'thread:a'],
  ['of a sub-agent without its context', { page: 'subagent', ...SCREENS.a }, 'thread:a'],
  ['of project settings without a project', { page: 'projectSettings', ...SCREENS.a }, 'home'],
])('restores $2 from a history entry that is %s', (_name, entry, key) => {
  expect(routeKey(parseMobilePageState(entry))).toBe(key)
})
