/*
 * Checks how a title reported by an agent is cleaned, and how a title that merely repeats the
 * user's message is detected. Agents may build titles from the whole prompt, so the first tests
 * take the host's real instruction texts and mix them into titles. `titleOfAgent` gives
 * `undefined` when nothing usable is left. `isNamedAfter` compares a title with the content of a
 * message.
 */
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
/**
 * Combines a snapshot, a focused browser tab, a thread and a picture so that `toPromptBlocks` adds
 * its text for each. The casts to `never` allow objects with only the fields needed here.
 */
const input = { prompt: '', transcript: 'We baked.', clientContext, segments, readThread: () => 'We ate.' }
const files = await findNamedFiles(input as never, '/', { image: true })
/**
 * Keeps the text blocks that carry `_meta`, which are the ones added beside the user's own prompt.
 */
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
  // Titles are a single line, so the instruction is flattened first. Instructions in front leave
  // no title, even with words after them. Instructions at the end are cut off, and 15 characters
  // of them before an ellipsis are enough to be recognized.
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
  // Guards the tests above: if the prompt produced fewer blocks, they would silently cover fewer
  // instructions.
  expect(beside).toHaveLength(5)
  // An ellipsis alone doesn't mark a cut-off instruction. The title loses its leading space and
  // the second line.
  expect(titleOfAgent(' Greet the user…\nas told')).toBe('Greet the user…')
})

it('removes the paths of files from a title', () => {
  const title = titleOfAgent('Compare [@a.txt](file:///data/a.txt) with its draft')
  expect(title).toBe('Compare @a.txt with its draft')
})

// The first link has an encoded space and parentheses in its path; the second title breaks off
// inside a link. Both must still count as files.
it.each([
  '[@Report%20(old).txt](file:///data/attachments/1/Report%20(old).txt)',
  '[@a.txt](file:///data/a.txt) [@b.txt](file:///data/attachments/a-long-pa…',
])('ignores a title that only consists of files: %s', (given) => {
  expect(titleOfAgent(given)).toBeUndefined()
})

const say = (text: string) => ({ kind: 'text', text })
const photo = { kind: 'image', name: 'shop window.png', source: 'attachment' }
const look = [say('Look at '), { kind: 'file', path: 'src/a.ts', source: 'mention' }, say(', then go on')]
const skill = { kind: 'skill', name: 'bake', invocation: '/bake' }
const comment = { kind: 'diff_comment', path: 'a.ts', side: 'new', lineNumber: 3, body: 'Why?' }

it.each([
  ['a message with formatting', 'Yes, go on', [say('**Yes**,\ngo on')]],
  ['a message with an image', 'Yes, go on', [photo, say('Yes, go on')]],
  ['a message up to its first file', 'Look at', look],
  ['a message with the name of a file', 'Look at @a.ts , then go on', look],
  ['a message with a shortened link to a file', 'Look at [@a.ts](file:///shop/sr…', look],
  ['a message with a skill', '/bake bread', [skill, say(' bread')]],
  ['a review comment', 'Review comment on a.ts:+3 (unstaged): W…', [comment]],
])('detects that a title only repeats %s', (_name, title, content) => {
  expect(isNamedAfter({ payload: { content } } as never, title)).toBe(true)
})

// `Look at` counts as a repetition above because it is the whole text before the file. `Look`
// stops earlier, so it doesn't.
it.each([
  ['is only the first word of the message', 'Look', look],
  ['describes the image in the message', 'Bake bread', [photo]],
])('does not consider a title a repetition if it %s', (_name, title, content) => {
  expect(isNamedAfter({ payload: { content } } as never, title)).toBe(false)
})
