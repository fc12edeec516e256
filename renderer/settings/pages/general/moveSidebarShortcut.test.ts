import { expect, it } from 'vitest'
import { moveSidebarShortcut } from './moveSidebarShortcut.ts'

const stored: Parameters<typeof moveSidebarShortcut>[0] = {
  sidebarShortcutOrder: ['pullRequests', 'settings:gone', 'schedules'],
  sidebarHiddenShortcuts: [],
}
const listed = ['pullRequests', 'schedules', 'settings:git'] as const

it('moves around a shortcut that is not offered, and shows none that was not shown', () => {
  expect(moveSidebarShortcut(stored, listed, 0, 1)).toEqual({
    sidebarShortcutOrder: ['schedules', 'settings:gone', 'pullRequests', 'settings:git'],
    sidebarHiddenShortcuts: ['settings:git'],
  })
})

it.each([
  [0, -1],
  [2, 3],
])('moves nothing from %i to %i', (from, to) => {
  expect(moveSidebarShortcut(stored, listed, from, to)).toBe(stored)
})
