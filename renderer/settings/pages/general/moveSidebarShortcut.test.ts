/*
 * Checks how a move in the displayed list changes the stored order and the hidden shortcuts.
 */
import { expect, it } from 'vitest'
import { moveSidebarShortcut } from './moveSidebarShortcut.ts'

/**
 * "settings:gone" is stored but not listed, and "settings:git" is listed but not stored.
 */
const stored: Parameters<typeof moveSidebarShortcut>[0] = {
  sidebarShortcutOrder: ['pullRequests', 'settings:gone', 'schedules'],
  sidebarHiddenShortcuts: [],
}
const listed = ['pullRequests', 'schedules', 'settings:git'] as const

it('moves a shortcut past an unavailable one, and keeps hidden ones hidden', () => {
  // The first two listed entries swap around "settings:gone", which stays at index 1.
  expect(moveSidebarShortcut(stored, listed, 0, 1)).toEqual({
    sidebarShortcutOrder: ['schedules', 'settings:gone', 'pullRequests', 'settings:git'],
    sidebarHiddenShortcuts: ['settings:git'],
  })
})

it.each([
  [0, -1],
  [2, 3],
])('ignores moving a shortcut from %i to %i, outside the list', (from, to) => {
  // Expects the same object, not an equal copy.
  expect(moveSidebarShortcut(stored, listed, from, to)).toBe(stored)
})
