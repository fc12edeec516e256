import { expect, it } from 'vitest'
import { normalizeThreadDocksOrder, THREAD_DOCK_IDS } from './threadDocksOrder.ts'

it.each([
  ['images context', 'images files artifacts info context vision goal plan agents backgroundTasks usage'],
  ['context images', 'info context images files artifacts vision goal plan agents backgroundTasks usage'],
  [
    'plan other plan',
    'plan other vision goal agents backgroundTasks images files artifacts info context usage',
  ],
])('adds the missing docks to the order "%s": "%s"', (stored, completed) => {
  expect(normalizeThreadDocksOrder(stored.split(' ')).join(' ')).toBe(completed)
})

it('keeps the order if no dock is missing', () => {
  expect(normalizeThreadDocksOrder(THREAD_DOCK_IDS)).toEqual(THREAD_DOCK_IDS)
})
