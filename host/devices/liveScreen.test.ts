/*
 * Tests the parts of the live screen without a device or a host: cutting video into records,
 * turning user input into shell lines, and reading the screen's size. The input tests collect the
 * written lines in an array and compare them in order.
 */
import { expect, it, vi } from 'vitest'
import { PREVIEW_TAGS } from '../../renderer/contracts/wire/devicePreview.ts'
import { createLiveInput } from './liveInput.ts'
import { parseScreenSize } from './liveScreen.ts'
import { createVideoRecords } from './videoRecords.ts'

const START = [0, 0, 0, 1]
const SEQUENCE = [0x67, 0x42, 0xc0, 0x1f, 9]
const PICTURES = [0x68, 0xce]
/** Two pieces of one picture, then a picture that builds on it. */
const [FIRST, SECOND, NEXT] = [
  [0x65, 0x88, 0, 0, 2],
  [0x65, 0x08, 5],
  [0x41, 0x9a, 7],
] as const
/**
 * Puts the start mark before each unit, which is how the splitter recognises where units begin.
 */
const STREAM = Buffer.from([SEQUENCE, PICTURES, FIRST, SECOND, NEXT].flatMap((unit) => [...START, ...unit]))

// Chunks of 1 and 3 bytes cut through the four-byte start marks, so the splitter has to remember
// what came before.
it.each([1, 3, STREAM.length])(
  'splits an H.264 stream into records if it arrives in chunks of %i bytes',
  (length) => {
    const records: [number, string][] = []
    const video = createVideoRecords((tag, record) => {
      // The length at the start doesn't count its own four bytes. The tag follows at byte 4, and
      // the content at byte 5.
      expect(record.readUInt32BE()).toBe(record.length - 4)
      records.push([tag, record.subarray(5).toString('hex')])
    })
    for (let at = 0; at < STREAM.length; at += length) video.push(STREAM.subarray(at, at + length))
    // No start mark follows the last picture, so only the flush tells that it is complete.
    video.flush()
    // Both pieces of the first picture share one record, each behind its own length: 5 bytes, then
    // 3.
    expect(records).toEqual([
      [PREVIEW_TAGS.format, '0142c01fffe100056742c01f0901000268ce'],
      [PREVIEW_TAGS.keyFrame, '000000056588000002' + '00000003650805'],
      [PREVIEW_TAGS.deltaFrame, '00000003419a07'],
    ])
  },
)

const size = { width: 1000, height: 2000 }
const at = (x: number, y: number) => ({ type: 'touch' as const, points: [{ x, y }] })
const up = { type: 'touch' as const, points: [] }

it('sends each movement of a finger to the device, or only the whole gesture to older devices', () => {
  const lines: string[] = []
  // Without following, the first gesture becomes a swipe with the minimum of 100 ms, and the
  // second, which didn't move, a tap.
  for (const follows of [true, false]) {
    const play = createLiveInput((line) => lines.push(line), size, follows)
    for (const input of [at(0.5, 0.5), at(0.5, 0.25), up, at(0.1, 0.1), up]) play(input)
  }
  expect(lines).toEqual([
    'input motionevent DOWN 500 1000',
    'input motionevent MOVE 500 500',
    'input motionevent UP 500 500',
    'input motionevent DOWN 100 200',
    'input motionevent UP 100 200',
    'input swipe 500 1000 500 500 100',
    'input tap 100 200',
  ])
})

it('types characters that have no key code, and combines turns of the mouse wheel into one swipe', () => {
  // The swipe for the wheel is written by a timer, which runAllTimers fires without waiting.
  vi.useFakeTimers()
  const lines: string[] = []
  const play = createLiveInput((line) => lines.push(line), size, true)
  // Shift has no key code and is longer than one character, so it writes nothing.
  for (const key of ['Enter', "'", 'Shift']) play({ type: 'key', phase: 'down', key, code: '' })
  // The turns add up to 100 client pixels. At 1000 / 400 = 2.5 that is 250 device pixels, so the
  // swipe goes from 1000 to 750.
  for (const y of [40, 60]) play({ type: 'scroll', at: { x: 0.5, y: 0.5 }, x: 0, y })
  vi.runAllTimers()
  vi.useRealTimers()
  expect(lines).toEqual([
    'input keyevent 66',
    String.raw`input text ''\'''`,
    'input swipe 500 1000 500 750 120',
  ])
})

it('reads the size of the screen in its current orientation', () => {
  // The init size is 1080x2400, but the screen is turned, so the cur size must be taken.
  const told = '  Display: mDisplayId=0\n    init=1080x2400 420dpi cur=2400x1080 app=2274x1080 rng=1080x1017'
  expect(parseScreenSize(told)).toEqual({ width: 2400, height: 1080 })
})
