/*
 * Checks the ranking, snippets, visibility and spelling rules of searchSettings on a small index
 * of its own, so the real rows don't affect the results.
 */
import { expect, it } from 'vitest'
import { msg } from '../../frame/text/t.ts'
import { defineRows } from './defineRows.ts'
import { searchSettings } from './searchSettings.ts'

const index = Object.values(
  defineRows('general', {
    long: {
      title: msg('Colors'),
      description: msg('A theme for the whole of the interface, with its panels, lists and all dialogs.'),
    },
    exact: { title: msg('Theme'), description: msg('Light or dark.') },
    desktop: { title: msg('Tray'), keywords: 'theme', desktopOnly: true },
    withdrawn: { title: msg('Theme'), isOffered: () => false },
  }),
)

it('lists matching titles first, and shows the description if only that matches', () => {
  // The remote session drops the desktop row, and isOffered drops the withdrawn one. The snippet
  // is 64 characters and an ellipsis.
  expect(searchSettings(' THÈME ', { index, remoteSession: true })).toMatchObject([
    { anchor: 'general.exact', snippet: undefined },
    { anchor: 'general.long', snippet: 'A theme for the whole of the interface, with its panels, lists a…' },
  ])
})

it.each([
  ['  ', 0],
  ['theme', 3],
  ['theme dark', 1],
  ['theme zebra', 0],
  ['colours', 1],
])('for the search %j, finds %i settings', (query, count) => {
  // Without remoteSession the desktop row counts as well, hence 3 for theme.
  expect(searchSettings(query, { index })).toHaveLength(count)
})
