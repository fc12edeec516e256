import { expect, it } from 'vitest'
import { classifyDesktopFrame, classifyDesktopFrameText, type DesktopFrame } from './desktopFrames.ts'
import { parseHostSocketClientMessage, parseHostSocketFrame } from './frames.ts'

const outputFrame = (data: string, toCursor: number) => ({
  type: 'terminal-output',
  id: 's1',
  data,
  cursorSync: { watchId: 'w', generation: 1, fromCursor: 4, toCursor },
})

/* Frames from paired hosts are parsed strictly, and those from the desktop's own socket with fewer checks. */
it.each<[name: string, frame: unknown, strict: boolean, kind: DesktopFrame['kind']]>([
  ['an event', { type: 'event', seq: 1, event: { type: 'x' } }, true, 'event'],
  ['an event with the number 0', { type: 'event', seq: 0, event: { type: 'x' } }, false, 'invalid'],
  ['an event without a number', { type: 'event', event: { type: 'x' } }, false, 'event'],
  ['an event that is a list', { type: 'event', seq: 1, event: [] }, true, 'invalid'],
  ['an event without a type', { type: 'event', seq: 1, event: {} }, true, 'invalid'],
  [
    'an event in an unknown space',
    { type: 'event', seq: 1, space: 'mars', event: { type: 'x' } },
    false,
    'invalid',
  ],
  [
    'an event with an empty thread id',
    { type: 'event', seq: 1, event: { type: 'x' }, omittedRuntimeThreadIds: ['a', ''] },
    false,
    'invalid',
  ],
  ['the first ready message', { type: 'ready', seq: 0 }, true, 'ready'],
  ['a pong without a time', { type: 'pong', id: 'p' }, false, 'pong'],
  ['terminal output that matches its cursors', outputFrame('😀', 6), true, 'terminal'],
  ['terminal output that is counted in characters instead of bytes', outputFrame('😀', 5), false, 'terminal'],
  [
    'the state of the mirrored browser',
    { type: 'browser-state', state: { tabs: [], activeTabId: null } },
    true,
    'invalid',
  ],
  [
    'a vision frame',
    { type: 'agent-vision-frame', watchId: 'w', source: 'computer', toolName: 'click', status: 'running' },
    true,
    'agent-vision',
  ],
  [
    'a vision frame without a watch',
    { type: 'agent-vision-frame', source: 'computer', toolName: 'click', status: 'running' },
    false,
    'invalid',
  ],
  ['an unknown type', { type: 'later' }, false, 'invalid'],
  ['a number', 7, false, 'invalid'],
  ['null', null, false, 'invalid'],
  ['a list', [], false, 'invalid'],
])('classifies %s as $3', (_name, frame, strict, kind) => {
  const text = JSON.stringify(frame)
  expect(parseHostSocketFrame(text) !== undefined).toBe(strict)
  expect(classifyDesktopFrameText(text).kind).toBe(kind)
})

it("ignores text that isn't valid JSON", () => {
  expect(parseHostSocketFrame('{"type":')).toBeUndefined()
  expect(classifyDesktopFrameText('{"type":')).toEqual({ kind: 'invalid' })
  expect(classifyDesktopFrameText(new ArrayBuffer(2))).toEqual({ kind: 'invalid' })
})

it('uses separate sequences for desktop and host events, unless a frame names its sequence', () => {
  const event = { type: 'x' }
  expect(classifyDesktopFrame({ type: 'desktop-event', event })).toEqual({
    kind: 'event',
    event,
    space: 'ipc',
  })
  expect(classifyDesktopFrame({ type: 'event', event, seq: 3 })).toEqual({
    kind: 'event',
    event,
    space: 'loopback',
    seq: 3,
  })
  expect(classifyDesktopFrame({ type: 'event', event, space: 'ipc' })).toMatchObject({ space: 'ipc' })
})

it('ignores the id of a pong message unless it is a string', () => {
  expect(classifyDesktopFrame({ type: 'pong', id: 4 })).toEqual({ kind: 'pong' })
})

it.each([
  [
    'browser input of 1025 characters',
    { type: 'browser-input', input: { kind: 'insert-text', text: 'a'.repeat(1025) } },
  ],
  ['a request to follow 201 threads', { type: 'thread-item-interests', threadIds: Array(201).fill('t') }],
  [
    'a terminal watch with an unknown version',
    { type: 'terminal-watch', id: 's1', cursorSync: { version: 3, watchId: 'w' } },
  ],
])('a host rejects %s', (_name, message) => {
  expect(parseHostSocketClientMessage(JSON.stringify(message))).toBeUndefined()
})
