/*
 * Checks the rules that decide which highlights, hints, feed items, usage alerts and tips may
 * appear. The time, the history and the random source are passed in as arguments, so the expected
 * results are exact. The service addresses are the exception: they come from a mocked module, and
 * the link tests depend on them.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it, vi } from 'vitest'
import { DEFAULT_KEYBINDINGS } from '../../contracts/settings/keybindings.ts'
import type { ChangelogRelease } from '../../shell/news/changelog.ts'
import { pickUsageAlert } from './activity/usageAlertItems.tsx'
import { buildChangelogHighlights, selectHighlights } from './changelog/highlights.ts'
import type { DiscoveryHint } from './discovery/discoveryCatalog.tsx'
import { matchesMcpName } from './discovery/matchesMcpName.ts'
import { recentFeatureChanges, selectDiscoveryHints } from './discovery/selectDiscoveryHints.ts'
import { buildTipItems } from './discovery/tipItems.tsx'
import { isNewsLinkAllowed, parseNewsFeed, pickLocalizedText, selectFeedItems } from './feed/newsFeed.ts'

// Vitest moves this call above the imports, so the factory must not use constants declared in this
// file. The hosts and the owner `Maker` are what the link tests below compare with.
vi.mock('../../shell/serviceUrls.ts', () => ({
  serviceUrls: () => ({
    website: 'https://www.quorvane.example',
    repository: 'https://forge.example/Maker/app',
    productProfile: 'https://social.example/quorvane',
  }),
}))

const DAY = 86_400_000
/**
 * Months count from 0, so this is midnight UTC on 15 June 2026. `dayBefore(1)` therefore gives
 * '2026-06-14', and cutting off the time loses nothing.
 */
const now = Date.UTC(2026, 5, 15)
const dayBefore = (days: number) => new Date(now - days * DAY).toISOString().slice(0, 10)
const release = (version: string, changes: object[], date = dayBefore(1)): ChangelogRelease => ({
  version,
  date,
  title: '',
  summary: '',
  changes: changes.map((change) => ({ kind: 'added', text: 'A change', ...change })),
})

it('shows each change of the current release and the two before it at most twice', () => {
  // The versions are out of order on purpose. Counting back from 1.3.0 leaves 1.2.0 and 1.1.0;
  // 1.4.0 is newer than the current release, and 1.0.0 is one too old.
  const releases = ['1.1.0', '1.4.0', '1.3.0', '1.2.0', '1.0.0'].map((version) =>
    release(version, [{ kind: 'fixed' }, { text: 'Another' }]),
  )
  const highlights = buildChangelogHighlights(releases, '1.3.0')
  expect(highlights.map(({ version, position, total }) => `${version} ${position}/${total}`)).toEqual([
    '1.3.0 1/2',
    '1.3.0 2/2',
    '1.2.0 1/2',
    '1.2.0 2/2',
    '1.1.0 1/2',
    '1.1.0 2/2',
  ])
  expect(new Set(highlights.map(({ id }) => id)).size).toBe(6)
  const [first, second, third, fourth] = highlights.map(({ id }) => id) as [string, string, string, string]
  // Of the six changes, the first has reached the limit of two showings and the third is retired,
  // so four remain. The second was shown once and must come after those never shown, which puts
  // the fourth in front.
  const history = { shown: { [first]: 2, [second]: 1 }, retired: [third] }
  const selected = selectHighlights(highlights, history, () => 0.5).map(({ id }) => id)
  expect([selected[0], selected.at(-1), selected.length]).toEqual([fourth, second, 4])
})

it('suggests unused features, new ones first, and repeats a hint only after a week', () => {
  // The stubbed hints ignore their context, so an empty object is enough.
  const context = {} as never
  const hint = (id: string, isUsed = false) =>
    ({ id, isUsed: () => isUsed, isRelevant: () => id !== 'browser' }) as unknown as DiscoveryHint
  const catalog = ['crews', 'browser', 'plugins', 'schedules', 'workspaces', 'worktrees'].map((id) =>
    hint(id),
  )
  // Only the change for worktrees counts as recent. The one for crews is 31 days old, so crews is
  // still suggested, but without a version. No hint in the catalog has the id 'unheard-of'.
  const releases = [
    release('1.2.0', [{ feature: 'worktrees' }, { feature: 'unheard-of' }]),
    release('1.1.0', [{ feature: 'crews' }], dayBefore(31)),
    release('9.0.0', [{ feature: 'plugins' }]),
  ]
  // Plugins was shown 6 days ago, which is less than a week. Schedules was last shown long ago, so
  // only its count of 3 can rule it out. Crews passes both limits with 2 showings, the last one 8
  // days ago.
  const history = {
    plugins: { count: 1, lastShownAt: now - 6 * DAY },
    schedules: { count: 3, lastShownAt: 0 },
    crews: { count: 2, lastShownAt: now - 8 * DAY },
  }
  const selected = selectDiscoveryHints({
    catalog: [...catalog, hint('skills', true)],
    context,
    history,
    hidden: new Set(['discover:workspaces']),
    recentChanges: recentFeatureChanges(releases, '1.2.0', now),
    now,
    random: () => 0,
  })
  expect(selected.map((each) => [each.hint.id, each.recentChange?.version])).toEqual([
    ['worktrees', '1.2.0'],
    ['crews', undefined],
  ])
})

it.each(['Computer_Use__click', 'mcp__computer_use__click', 'computer_use.click'])(
  'recognizes the tool %s as one of computer_use',
  (name) => expect(matchesMcpName(name, 'computer_use')).toBe(true),
)

// The name must end where the tool's name has a separator. Here it is followed by 'rs', so a plain
// prefix comparison would give the wrong answer.
it("doesn't recognize the tool computer_users as one of computer_use", () => {
  expect(matchesMcpName('computer_users', 'computer_use')).toBe(false)
})

/**
 * `more` is spread last, so a test can replace a default, or take the text away with `text:
 * undefined`.
 */
const feedItem = (more: object) => ({ id: 'news', kind: 'announcement', text: { en: 'News' }, ...more })
/**
 * A feed that is rejected as a whole also gives an empty list here. To tell the two cases apart,
 * call `parseNewsFeed` directly.
 */
const readItems = (...items: object[]) => parseNewsFeed({ version: 1, items })?.items ?? []

it.each([
  'https://quorvane.example/blog',
  'https://social.example/anything',
  'https://forge.example/maker/other',
])('allows a news link to %s', (link) => {
  expect(isNewsLinkAllowed(link)).toBe(true)
  expect(readItems(feedItem({ action: { type: 'url', url: link } }))).toHaveLength(1)
})

// In order: another owner on the forge, a user name in the address, plain http, a host that merely
// begins with the website's name, and a scheme that isn't for the web.
it.each([
  'https://forge.example/someone/app',
  'https://me@quorvane.example/',
  'http://quorvane.example/',
  'https://quorvane.example.evil.example/',
  'javascript:alert(1)',
])('refuses a news link to %s', (link) => {
  expect(isNewsLinkAllowed(link)).toBe(false)
  expect(readItems(feedItem({ action: { type: 'url', url: link } }))).toEqual([])
})

it('keeps the valid items of a feed, and rejects a feed of another version', () => {
  const long = 'x'.repeat(141)
  // Only the first item survives: its language key becomes lowercase, its white space shrinks to
  // single spaces, and its overlong German text is left out. An overlong English text costs `c1`
  // the whole item, and `b1` fails because it has no English text at all.
  const items = readItems(
    feedItem({ id: 'a1', text: { EN: ' A \n\t b', de: long } }),
    feedItem({ id: 'a1', text: { en: 'Twice' } }),
    feedItem({ id: 'b1', text: { de: 'Nur Deutsch' } }),
    feedItem({ id: 'c1', text: { en: long } }),
    feedItem({ id: 'd1', template: { name: 'good-first-issues', count: 2 } }),
    feedItem({ id: 'e1', text: undefined }),
    feedItem({ id: 'Not An Id' }),
  )
  expect(items.map(({ id, text }) => [id, text])).toEqual([['a1', { en: 'A b' }]])
  expect(readItems(...Array.from({ length: 60 }, (_, index) => feedItem({ id: `n${index}` })))).toHaveLength(
    50,
  )
  expect(parseNewsFeed({ version: 2, items: [] })).toBeUndefined()
  // The full locale is tried first, then the language alone, then English. So 'pt-PT' finds no
  // entry of its own and falls back to 'pt'.
  const texts = { en: 'en', pt: 'pt', 'pt-br': 'br' }
  expect(['pt-BR', 'pt-PT', 'fr'].map((locale) => pickLocalizedText(texts, locale))).toEqual([
    'br',
    'pt',
    'en',
  ])
})

it('shows a feed item only if its time, version, platform and features match', () => {
  const at = (time: number) => new Date(time).toISOString()
  const feed = {
    paused: false,
    items: readItems(
      feedItem({ id: 'starts', start: at(now) }),
      feedItem({ id: 'ended', end: at(now) }),
      feedItem({ id: 'later-version', minAppVersion: '2.0' }),
      feedItem({ id: 'elsewhere', platforms: ['ios'] }),
      feedItem({ id: 'unknown', onlyIfUsed: ['unheard-of'] }),
      feedItem({ id: 'untried', unlessUsed: ['crews'], weight: 5 }),
      feedItem({ id: 'tried', unlessUsed: ['skills'] }),
    ),
  }
  const context = {
    now,
    appVersion: '1.9',
    platform: 'linux',
    isUsed: (feature: string) => feature === 'skills',
  }
  expect(selectFeedItems(feed, context).map(({ id }) => id)).toEqual(['untried', 'starts'])
  expect(selectFeedItems({ ...feed, paused: true }, context)).toEqual([])
})

it.each([
  [[49.9], 'none', undefined],
  [[50, 79.6, 79.6], 'the first of the highest', 'b'],
])('of the usage limits at %j percent, warns about %s', (percents, _name, windowId) => {
  // The ids follow the position, so 'b' is the first of the two windows at 79.6 percent.
  const windows = percents.map((usedPercent, index) => ({ id: 'abc'[index]!, label: '', usedPercent }))
  const snapshot = { status: 'ok', fetchedAt: 0 } as const
  const full = [{ id: 'full', label: '', usedPercent: 95 }]
  // Only the windows of claude may count. The others are at 95 percent and would win, but codex is
  // excluded by the second argument, unlisted isn't a known provider, and the snapshot of cursor
  // has an error.
  const snapshots = [
    { ...snapshot, providerId: 'claude', windows },
    { ...snapshot, providerId: 'codex', windows: full },
    { ...snapshot, providerId: 'unlisted', windows: full },
    { ...snapshot, providerId: 'cursor', status: 'error' as const, windows: full },
  ]
  expect(pickUsageAlert(snapshots, ['codex'])?.window.id).toBe(windowId)
})

it('suggests opening a thread beside others only while others are open', () => {
  const tips = (hasPanes: boolean) =>
    buildTipItems(1, new Set(), DEFAULT_KEYBINDINGS.keybindings, 'linux', hasPanes).map(
      ({ subject }) => subject,
    )
  expect(tips(true)).toContain('thread.new.panel')
  expect(tips(false)).not.toContain('thread.new.panel')
  // Shows that the list isn't simply empty without panes.
  expect(tips(false)).toContain('palette.open')
})

it('shows only shortcuts that work while the composer has the focus', () => {
  const bindings = DEFAULT_KEYBINDINGS.keybindings
  const tips = buildTipItems(1, new Set(), bindings, 'linux', true)
  // A missing tip renders as an empty string, so the checks for a shortcut also prove that the tip
  // exists.
  const shown = (command: string) =>
    renderToStaticMarkup(tips.find(({ subject }) => subject === command)?.content)
  expect(shown('palette.open')).toContain('Ctrl+Shift+P')
  expect(shown('files.open')).toContain('Ctrl+P')
  expect(shown('browser.toggle')).not.toContain('Ctrl')
})
