/*
 * Checks that terminal modes are collected correctly from output and put back when its older part
 * is dropped. The table compares the restoring sequences for each sample, and the last test
 * follows them through `newestOutput`.
 */
import { expect, it } from 'vitest'
import { newestOutput, TerminalModes } from './TerminalModes.ts'

const START = '\x1b[?1049h\x1b[?2004h\x1b[?1h\x1b='

it.each([
  ['what a program has set', START, '\x1b[?1049h\x1b[?2004h\x1b[?1h\x1b='],
  ['only the last value of each', `${START}\x1b[?2004l`, '\x1b[?1049h\x1b[?1h\x1b=\x1b[?2004l'],
  ['several in one sequence', '\x1b[?1000;1006h', '\x1b[?1000h\x1b[?1006h'],
  ['keyboard modes until they are removed', '\x1b[>1u\x1b[>5u\x1b[<u\x1b[>4;2m', '\x1b[>4;2m\x1b[>1u'],
  ['keyboard modes that a shell sets at each prompt', '\x1b[=5u\x1b[=0u'.repeat(200), '\x1b[=0u'],
  [
    'the previous keyboard mode after the current one is removed',
    '\x1b[>1u\x1b[=5u\x1b[>2u\x1b[=3u\x1b[<u',
    '\x1b[>1u\x1b[=5u',
  ],
  ['nothing from before a reset', `${START}\x1bc\x1b[?25l`, '\x1b[?25l'],
  ['no colours or cursor positions', 'a\x1b[1;31mb\x1b[3;4H\x1b]0;title\x07', ''],
])('records terminal modes: %s', (_what, output, modes) => {
  expect(new TerminalModes().read(output).toString()).toBe(modes)
  // One character per read splits every escape sequence, so this passes only if an unfinished one
  // is carried over to the next read.
  const inPieces = new TerminalModes()
  for (const character of output) inPieces.read(character)
  expect(inPieces.toString()).toBe(modes)
})

it('puts the terminal modes before the newest output when older text is dropped', () => {
  const text = `${START}${'old line\n'.repeat(1000)}new`
  const newest = newestOutput(text, 5000, undefined)
  // The text has 9026 characters, so the cut is at 9026 + 1000 - 5000 = 5026, then moves to the
  // line start at 5027. That leaves 23 characters of modes and 3999 of text.
  expect(newest).toMatch(/^\x1b\[\?1049h\x1b\[\?2004h\x1b\[\?1h\x1b=old line\n[^\x1b]+new$/)
  expect(newest.length).toBeLessThanOrEqual(5000)
  expect(newestOutput('short', 5000, undefined)).toBe('short')
  expect(newestOutput('short', 5000, new TerminalModes().read(START))).toBe(`${START}short`)
})
