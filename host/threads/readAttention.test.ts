import { expect, it } from 'vitest'
import { parseTerminalControlChunk } from '../../renderer/contracts/wire/terminalControlSequences.ts'
import { createAttentionReader } from './readAttention.ts'

it.each([
  ['the bell', ['ready\x07'], 'needs_reply'],
  ['a notification', ['\x1b]9;Turn complete\x07'], 'needs_reply'],
  ['the status "blocked"', ['\x1b]7501;state=blocked:kind=agent\x07'], 'needs_approval'],
  ['the status "working"', ['\x1b]7501;state=working\x07'], 'no'],
  ['a title and a link', ['\x1b]0;claude\x07\x1b]8;;https://x.example\x07docs\x1b]8;;\x07'], 'no'],
  ['a link that arrives in two parts', ['see \x1b]8;;https://x.ex', 'ample\x07docs'], 'no'],
  [
    'a bell after a link that arrives in two parts',
    ['see \x1b]8;;https://x.ex', 'ample\x07docs\x07'],
    'needs_reply',
  ],
])('detects from %s whether a program needs the user: $2', (_name, chunks, outcome) => {
  const read = createAttentionReader()
  let carry = ''
  const heard = chunks.map((chunk) => {
    const told = parseTerminalControlChunk(carry, chunk)
    carry = told.carry
    return read(told)
  })
  expect(heard.find(Boolean) ?? 'no').toBe(outcome)
})
