import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'
import { testFolder } from '../git/testRepository.ts'
import { leadBriefing } from '../crossagents/briefings.ts'
import { memoryBriefing } from '../memory/memoryBriefing.ts'
import { findNamedFiles } from './namedFiles.ts'
import { toPromptBlocks } from './promptInput.ts'
import { isNamedAfter, titleOfAgent } from './titleOfAgent.ts'
import { VISUAL_FORMATS } from './visualFormats.ts'

const crew = { policy: 'crew-only', roles: [{ id: 'baker', label: 'Baker' }] }
const clientContext = {
  conversationSnapshot: { text: 'We baked.' },
  browserFocus: { activeTab: { url: 'http://localhost/', title: 'Shop' } },
}
const picture = join(testFolder().path, 'loaf.png')
writeFileSync(picture, '')
const segments = [
  { kind: 'thread', threadId: 'a', title: 'Bread' },
  { kind: 'attachment', path: picture },
]
const input = { prompt: '', transcript: 'We baked.', clientContext, segments, readThread: () => 'We ate.' }
const files = await findNamedFiles(input as never, '/', { image: true })
const beside = toPromptBlocks(input as never, '/', files).flatMap((block) =>
  block.type === 'text' && block._meta ? block.text : [],
)

it.each([
  memoryBriefing([{ body: 'Use rye.' } as MemoryEntry])!,
  VISUAL_FORMATS,
  leadBriefing(crew as never),
  leadBriefing(undefined),
  ...beside,
])('keeps what an agent was told out of the name: %s', (told) => {
  const flat = told.replace(/\s+/g, ' ')
  expect(titleOfAgent(`${flat} Bake bread`)).toBeUndefined()
  expect(titleOfAgent(`Bake bread ${flat}`)).toBe('Bake bread')
  expect(titleOfAgent(`Bake bread ${flat.slice(0, 15)}…`)).toBe('Bake bread')
})

it('leaves other names alone', () => {
  expect(beside).toHaveLength(5)
  expect(titleOfAgent(' Greet the user…\nas told')).toBe('Greet the user…')
})

it.each([
  ['[@Report%20(old).txt](file:///data/attachments/1/Report%20(old).txt)', undefined],
  ['[@a.txt](file:///data/a.txt) [@b.txt](file:///data/attachments/a-long-pa…', undefined],
  ['Compare [@a.txt](file:///data/a.txt) with its draft', 'Compare @a.txt with its draft'],
])('calls no conversation by its attached files alone: %s', (given, title) => {
  expect(titleOfAgent(given)).toBe(title)
})

const photo = { kind: 'image', name: 'shop window.png', source: 'attachment' }
const look = { kind: 'text', text: 'Look at ' }
const file = { kind: 'file', path: 'src/a.ts', source: 'mention' }

it.each([
  ['Yes, go on', [photo, { kind: 'text', text: 'Yes,\ngo on' }], true],
  ['Look at @a.ts , then go on', [look, file, { kind: 'text', text: ', then go on' }], true],
  ['Look at [@a.ts](file:///shop/sr…', [look, file, { kind: 'text', text: ', then go on' }], true],
  [
    '/bake bread',
    [
      { kind: 'skill', name: 'bake', invocation: '/bake' },
      { kind: 'text', text: ' bread' },
    ],
    true,
  ],
  ['Look', [look, file], false],
  ['Bake bread', [photo], false],
])('knows the name that is but a message: %s', (title, content, expected) => {
  expect(isNamedAfter({ payload: { content } } as never, title)).toBe(expected)
})
