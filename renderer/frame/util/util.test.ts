/*
 * Checks the path, byte size and selector block helpers with plain inputs and expected results,
 * mostly at the edges of their rules.
 */
import { expect, it } from 'vitest'
import { formatBytes } from './formatBytes.ts'
import {
  isAbsolutePath,
  isMarkdownPath,
  mediaKindForPath,
  pathBasename,
  splitDirAndBasename,
  stripDriveLetterSlash,
} from './paths.ts'
import { extractSelectorPayloads, selectedElementBlock, stripSelectorBlocks } from './selectorBlocks.ts'

it('parses paths of all operating systems', () => {
  expect(pathBasename('C:\\code\\a.ts')).toBe('a.ts')
  expect(pathBasename('/code/')).toBe('')
  expect(splitDirAndBasename('/code/a.ts')).toEqual({ dirWithSlash: '/code/', basename: 'a.ts' })
  expect(['/C:/x', '/code'].map(stripDriveLetterSlash)).toEqual(['C:/x', '/code'])
  expect(['/a', '\\\\host\\a', 'C:\\a', 'C:a', 'a/b'].map(isAbsolutePath)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
  expect(['A.MD', 'a.markdown'].map(isMarkdownPath)).toEqual([true, false])
  expect(mediaKindForPath('a.svg')).toBeNull()
  expect(mediaKindForPath('a.PNG')).toEqual({ kind: 'image', mime: 'image/png' })
})

// The unit is chosen before rounding, so one byte below 1 MB gives "1024.0 KB". GB is the largest
// unit here, so 5 * 1024 ** 4 bytes become 5120 GB.
it.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [1024 ** 2 - 1, '1024.0 KB'],
  [5 * 1024 ** 4, '5120.0 GB'],
])('formats %d bytes as "%s"', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text)
})

it('finds the web page elements to which a message refers, and hides their code blocks', () => {
  const block = (json: string) => `\n\`\`\`xv-selector\n${json}\n\`\`\``
  const message = `Fix this${block('{"selector":"#a"}')} and${block('[]')}${block('{"selector":"#b","name":"B"}')}.`
  expect(extractSelectorPayloads(message)).toEqual([{ selector: '#a' }, { selector: '#b', name: 'B' }])
  // Only a double line break before a block is removed, so the single one after "this" stays. The
  // block with `[]` has no selector but is stripped too, along with the line break after it, which
  // leaves one before the full stop.
  expect(stripSelectorBlocks(message)).toBe('Fix this\n and\n.')
  const sent = ['#a', '#b']
    .map((selector) => selectedElementBlock(selector, 'https://shop', 'a.png'))
    .join('')
  expect(stripSelectorBlocks(`${sent}Fix these`)).toBe('Fix these')
  // The JSON must start on the line after the fence's language, so this block isn't recognised.
  expect(extractSelectorPayloads('```xv-selector {"selector":"#a"}\n```')).toEqual([])
})
