import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'
import { PR_QUESTION_OPENING } from '../../renderer/contracts/records/threads/prQuestionOpening.ts'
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
])("removes our instructions to the agent from a thread's title: $0", (told) => {
  const flat = told.replace(/\s+/g, ' ')
  expect(titleOfAgent(`${flat} Bake bread`)).toBeUndefined()
  expect(titleOfAgent(`Bake bread ${flat}`)).toBe('Bake bread')
  expect(titleOfAgent(`Bake bread ${flat.slice(0, 15)}…`)).toBe('Bake bread')
})

it("doesn't use our instructions for questions about a pull request as a title", () => {
  const told = `${PR_QUESTION_OPENING}7. Answer my question at the end, briefly and with the places in the co…`
  expect(titleOfAgent(told)).toBeUndefined()
})

it('keeps titles that contain none of our instructions', () => {
  expect(beside).toHaveLength(5)
  expect(titleOfAgent(' Greet the user…\nas told')).toBe('Greet the user…')
})

it.each([
  ['[@Report%20(old).txt](file:///data/attachments/1/Report%20(old).txt)', undefined],
  ['[@a.txt](file:///data/a.txt) [@b.txt](file:///data/attachments/a-long-pa…', undefined],
  ['Compare [@a.txt](file:///data/a.txt) with its draft', 'Compare @a.txt with its draft'],
])('without file paths, the title $0 becomes $1', (given, title) => {
  expect(titleOfAgent(given)).toBe(title)
})

const say = (text: string) => ({ kind: 'text', text })
const photo = { kind: 'image', name: 'shop window.png', source: 'attachment' }
const look = [say('Look at '), { kind: 'file', path: 'src/a.ts', source: 'mention' }, say(', then go on')]
const skill = { kind: 'skill', name: 'bake', invocation: '/bake' }
const comment = { kind: 'diff_comment', path: 'a.ts', side: 'new', lineNumber: 3, body: 'Why?' }

it.each([
  ['Yes, go on', [say('**Yes**,\ngo on')], true],
  ['Yes, go on', [photo, say('Yes, go on')], true],
  ['Look at', look, true],
  ['Look at @a.ts , then go on', look, true],
  ['Look at [@a.ts](file:///shop/sr…', look, true],
  ['/bake bread', [skill, say(' bread')], true],
  ['Review comment on a.ts:+3 (unstaged): W…', [comment], true],
  ['Look', look, false],
  ['Bake bread', [photo], false],
])('detects whether the title "%s" only repeats the message: $2', (title, content, expected) => {
  expect(isNamedAfter({ payload: { content } } as never, title)).toBe(expected)
})
