/*
 * Checks how a press that starts at the centre of the picture is classified by the distance and
 * time to its end point.
 */
import { expect, it } from 'vitest'
import { screenGesture } from './stillScreenGesture.ts'

const start = { frameId: 'first', x: 0.5, y: 0.5, at: 1000 }

it.each([
  [
    'a touch that moves slightly as a tap',
    { x: 0.51, y: 0.5, at: 1100 },
    { kind: 'tap', frameId: 'first', x: 0.51, y: 0.5 },
  ],
  [
    'a quick movement as a swipe of at least 100 ms',
    { x: 0.53, y: 0.5, at: 1050 },
    { kind: 'swipe', endX: 0.53, durationMs: 100 },
  ],
  [
    'a slow movement as a swipe of at most 2 seconds',
    { x: 0.5, y: 0.9, at: 6000 },
    { kind: 'swipe', endY: 0.9, durationMs: 2000 },
  ],
])('treats %s', (_name, end, action) => {
  // Compares only the listed keys, so the swipe rows can leave out the start point and frame id.
  expect(screenGesture(start, end)).toMatchObject(action)
})
