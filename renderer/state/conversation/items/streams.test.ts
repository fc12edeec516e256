/*
 * Checks that a long stream loses only its middle, and that the record of the cut stays right. The
 * first test sends deltas through the reducer with `play`, the next three call the stream
 * functions directly, and the last passes a finished item through `normalizeRuntimeItem`. Expected
 * texts are built from the exported limits.
 */
import { describe, expect, it } from 'vitest'
import { normalizeRuntimeItem } from './normalizeRuntimeItem.ts'
import {
  appendStreamText,
  LIVE_HEAD_LIMIT,
  replaceStreamText,
  retainStreamText,
  STREAM_TAIL_LIMIT,
} from './streams.ts'
import { done, itemsOf, play, say, start, threadState } from './testEvents.ts'

const MILLION = 1_000_000
/** Creates a text of numbered parts, so that a test notices if any of them is missing. */
const numbered = (length: number, from = 0) =>
  Array.from({ length: length / 10 }, (_, index) => String(from + index * 10).padStart(9, '0') + ' ').join('')
const marker = (elided: number) => `\n[... quorvane elided ${elided} characters of earlier output ...]\n`
/**
 * Of 5,000,000 characters, 256,000 + 4,000,000 stay and 744,000 are elided.
 */
const cut = (text: string) => {
  const elided = text.length - LIVE_HEAD_LIMIT - STREAM_TAIL_LIMIT
  return text.slice(0, LIVE_HEAD_LIMIT) + marker(elided) + text.slice(-STREAM_TAIL_LIMIT)
}

describe('very long output', () => {
  it('keeps its beginning and its end when it arrives in several pieces', () => {
    const text = numbered(5 * MILLION)
    // The first piece just fits, the next 10 characters force the first cut, and the third takes
    // the tail to 4,643,990, past its overhang, so it is cut again.
    const deltas = [
      text.slice(0, 4_256_000),
      text.slice(4_256_000, 4_256_010),
      text.slice(4_256_010, 4_900_000),
    ]
    let state = play(threadState(), [start('c', 'command_execution')])
    for (const delta of [...deltas, text.slice(4_900_000)]) {
      state = play(state, [say('c', delta, 'command_output')])
      // Long output isn't cut after every delta, because that would be slow. But it must not grow without
      // limit until it is cut.
      expect(itemsOf(state)[0]!.streams.command_output!.length).toBeLessThan(4_600_000)
    }
    // The last 100,000 characters still fit in the overhang, so only completion brings the tail
    // back to 4,000,000.
    state = play(state, [done('c')])
    expect(itemsOf(state)[0]!.streams.command_output === cut(text)).toBe(true)
  })

  it('is shortened as soon as it exceeds the limit', () => {
    // An excess of 256,000 equals the head limit, so nothing is cut yet.
    const fitting = appendStreamText(numbered(4 * MILLION), numbered(256_000), undefined)
    expect(fitting.retention).toBe(undefined)
    const { text, retention } = appendStreamText(fitting.text, '!', undefined)
    expect(text.includes(marker(1))).toBe(true)
    expect(retention).toMatchObject({ headChars: LIVE_HEAD_LIMIT, elidedChars: 1 })
    expect(text.slice(retention!.tailStart)).toHaveLength(STREAM_TAIL_LIMIT)
  })

  it('is never cut in the middle of an emoji', () => {
    const isWhole = (text: string) => !/\p{Surrogate}/u.test(text)
    // The `x` puts the head limit between an emoji's two code units, so the head ends one earlier,
    // at 255,999.
    const emoji = '😀'.repeat(2_200_000)
    const first = retainStreamText('', `x${emoji}`, undefined)
    expect(isWhole(first.text)).toBe(true)
    // These 21 code units move the tail's start into the middle of a pair, so it skips to 22.
    const next = retainStreamText(first.text, `y${'😀'.repeat(10)}`, first.retention)
    expect(isWhole(next.text)).toBe(true)
    expect(next.text.endsWith('y' + '😀'.repeat(10))).toBe(true)
  })

  it('gets a new revision each time it is replaced', () => {
    const first = replaceStreamText('a', undefined)
    const second = replaceStreamText('b', first.retention)
    expect([first.retention?.replacementRevision, second.retention?.replacementRevision]).toEqual([1, 2])
    expect(appendStreamText(second.text, 'c', second.retention)).toEqual({ ...second, text: 'bc' })
  })

  it('is shortened by the client only if the host has not done so', () => {
    const item = (text: string) =>
      normalizeRuntimeItem({
        id: 'c',
        type: 'command_execution',
        state: 'completed',
        payload: {},
        streams: { command_output: text },
      }).streams.command_output!
    // The host's marker line fits in the 128 extra characters that history allows.
    const byHost = cut(numbered(5 * MILLION))
    expect(item(byHost) === byHost).toBe(true)
    expect(item(numbered(5 * MILLION)).includes(marker(5 * MILLION - 4_256_128))).toBe(true)
  })
})
