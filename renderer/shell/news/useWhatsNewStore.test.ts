/*
 * Checks how versions are compared, that one bad release invalidates a whole changelog, and how
 * loading and dismissing change what counts as news. The mocked bridge reports the app's version
 * as 1.3.0.
 */
import { expect, it, vi } from 'vitest'
import { compareVersions, parseChangelogDocument } from './changelog.ts'
import { selectUnseenReleases, selectWhatsNewNotice, useWhatsNewStore } from './useWhatsNewStore.ts'

vi.mock('../../runtime/bridge.ts', () => ({ readBridge: () => ({ appVersion: '1.3.0' }) }))

const release = (version: string, more = {}) => ({
  version,
  date: '2026-01-01',
  title: '',
  summary: '',
  changes: [],
  ...more,
})

// Pieces are compared as numbers, so 2.10 is above 2.9. Pieces that aren't numbers count as 0, so
// `x.y` equals 0.0.
it.each([
  ['v2.0', '2.0.0', 0],
  ['2.0.0-rc.1', '2.0.0', 0],
  ['2.10', '2.9', 1],
  ['x.y', '0.1', -1],
])('compares the version %s with %s: %i', (first, second, order) => {
  expect(compareVersions(first, second)).toBe(order)
})

it.each([{ tagline: 'one' }, { changes: [{ kind: 'removed', text: '' }] }])(
  'rejects the whole changelog if a release contains %j',
  (fault) => {
    expect(parseChangelogDocument({ releases: [release('1'), release('2', fault)] })).toBeNull()
  },
)

it('marks releases up to the current version as seen, but not newer ones', async () => {
  const answer = vi.fn(async () =>
    Response.json({ releases: ['1.2.5', '1.3.0', '1.4.0'].map((version) => release(version)) }),
  )
  vi.stubGlobal('fetch', answer)
  vi.stubEnv('VITE_CHANGELOG_URL', 'https://maker.example/changelog.json')
  const news = useWhatsNewStore.getState
  const shown = () => [
    selectWhatsNewNotice(news()),
    selectUnseenReleases(news()).map(({ version }) => version),
  ]
  useWhatsNewStore.setState({ lastSeenVersion: '1.2.0', acknowledgedVersion: '1.2.0' })

  // This already starts a load, which the next call joins, hence the single fetch.
  news().openWhatsNew()
  await news().loadChangelog()
  expect(answer).toHaveBeenCalledOnce()
  expect(shown()).toEqual([true, ['1.4.0', '1.3.0', '1.2.5']])
  news().dismissWhatsNew()
  // 1.3.0 is the newest release that isn't above the app's version, so dismissing makes it the
  // last one seen.
  expect(shown()).toEqual([false, ['1.4.0']])
})
