import { expect, it } from 'vitest'
import { nextZoom } from './menuCommands.ts'

it.each([
  ['zoomIn', 1, 1.1],
  ['zoomOut', 1.05, 1],
  ['zoomIn', 0.6701, 0.75],
  ['zoomOut', 0.25, 0.25],
  ['zoomIn', 5, 5],
  ['zoomReset', 3, 1],
] as const)('%s from %d gives %d', (command, from, to) => {
  expect(nextZoom(command, from)).toBe(to)
})
