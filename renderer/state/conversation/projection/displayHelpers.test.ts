/*
 * Checks the helpers that turn runtime items and tool payloads into what a conversation row
 * displays: message text, plain terminal output, reply forms, images, videos, file names and
 * paths. The tests call the helpers directly on small literal payloads, so no thread state or
 * cache has to be set up. Items come from `message`, which the video test also reuses for tool
 * calls.
 */
import { describe, expect, it } from 'vitest'
import type { RuntimeItem } from '../items/types.ts'
import { assistantItemText } from './assistantText.ts'
import { cleanTerminalText } from './cleanTerminalText.ts'
import { toolItemDisplayImages } from './displayImages.ts'
import { fileUrlToPath } from './fileUrlToPath.ts'
import { generatedImageFileName, imageFileInfo } from './imageFileNames.ts'
import { isSubstantiveAgentItem } from './isSubstantiveAgentItem.ts'
import { itemPayloadOfType } from './itemPayload.ts'
import { parseReplyFormAnswers, replyFormPromptText } from './replyForms.ts'
import { toolItemVideos } from './videos.ts'

/**
 * Without `stream`, the item has no `assistant_text` key at all, which differs from an empty
 * streamed text and makes the helper fall back to the payload.
 */
const message = (
  payload: object,
  stream?: string,
  state: RuntimeItem['state'] = 'completed',
): RuntimeItem => ({
  id: 'a',
  type: 'assistant_message',
  state,
  payload: payload as Record<string, unknown>,
  streams: stream === undefined ? {} : { assistant_text: stream },
})
const content = (...texts: string[]) => texts.map((text) => ({ kind: 'text', text }))

// The streamed text wins unless the payload is marked authoritative and the item is completed.
// Once it wins, the final text counts even when blank, so the last case gives an empty string
// instead of `s`. Empty parts are dropped before joining: `x`, an empty part and `y` give two
// lines, not three.
it.each([
  ['the streamed text', message({ content: content('x') }, 'streamed'), 'streamed'],
  [
    'the final text if that is authoritative',
    message({ content: content('x', '', 'y'), displayAuthoritative: true }, 'streamed'),
    'x\ny',
  ],
  [
    'the streamed text until the message ends',
    message({ content: content('x'), displayAuthoritative: true }, 's', 'updated'),
    's',
  ],
  ['a text that was not streamed', message({ content: content('x') }), 'x'],
  [
    'nothing if the authoritative final text is blank',
    message({ content: content(' '), displayAuthoritative: true }, 's'),
    '',
  ],
])("an agent's message shows %s", (_name, item, text) => {
  expect(assistantItemText(item)).toBe(text)
})

it('returns the same empty list each time for a message with invalid content', () => {
  const item = message({ content: 'odd' })
  expect(itemPayloadOfType(item, 'assistant_message')?.content).toEqual([])
  // `toBe` compares identity, so the second call must return the very object of the first.
  expect(itemPayloadOfType(item, 'assistant_message')).toBe(itemPayloadOfType(item, 'assistant_message'))
  expect(itemPayloadOfType(item, 'user_message')).toBe(undefined)
})

// A carriage return only moves the write position, so `abc\rx` keeps `bc`; `\x1b[K` erases the
// rest of the line. Three backspaces after `30%` lead back to its start, where `40%` replaces it.
// A cursor jump to another row becomes one line break, however far it goes. An unterminated title
// ends at the line break, otherwise it would swallow the output after it. The emoji takes two
// UTF-16 units, and overwriting it must not leave half of it behind.
it.each([
  ['colours', '\x1b[1;31mred\x1b[0m\r\n', 'red\n'],
  ['a progress display', '10%\r20%\x1b[K\n30%\b\b\b40%', '20%\n40%'],
  ['a line that is partly overwritten', 'abc\rx', 'xbc'],
  ['bold text of man pages', 'N\bNA\bAME', 'NAME'],
  ['words that are separated by cursor movements', 'to\x1b[1Cbe\x1b[5;1Hor not', 'to be\nor not'],
  ['an unterminated title', '\x1b]0;make\nall done', '\nall done'],
  ['an emoji that is overwritten', '📦\rx', 'x'],
])('converts terminal output with %s to the plain text $2', (_name, output, text) => {
  expect(cleanTerminalText(output)).toBe(text)
})

describe('a form at the end of a message', () => {
  // One question offers choices and the other takes free text, because their answers are read
  // differently.
  const form = {
    questions: [
      { question: 'Which one?', options: [{ optionId: 'a', label: 'The first' }] },
      { question: 'Why?' },
    ],
  }

  it("a message that only repeats the form's questions doesn't count as agent output", () => {
    const restated = replyFormPromptText(form)
    expect(restated).toBe('Which one?\n- The first\n\nWhy?')
    // The extra line break at the end must not make the text count as new.
    expect(isSubstantiveAgentItem(message({ replyForm: form }, `${restated}\n`))).toBe(false)
    expect(isSubstantiveAgentItem(message({ replyForm: form }, `Before we go on.\n${restated}`))).toBe(true)
  })

  it("reads the user's answers from a message", () => {
    // The first answer names the option's id, but the result holds its label. The blank line
    // inside the last answer doesn't end it, because no question follows.
    const record = parseReplyFormAnswers(form, 'Which one?\na\n\nWhy?\nIt is\n\nshorter')
    expect(record?.questions.map((q) => q.customAnswer ?? q.selected.map(({ label }) => label))).toEqual([
      ['The first'],
      'It is\n\nshorter',
    ])
  })

  // One bad part rejects the whole message: the valid answer `so` isn't returned alone. Ids must
  // match exactly, so `a` with a space after it is unknown.
  it.each([
    ['an unknown choice', 'Which one?\na \n\nWhy?\nso'],
    ['a repeated question', 'Which one?\na\n\nWhy?\nso\n\nWhy?\nso'],
    ['no questions', 'a'],
  ])('reads no answers from a message with %s', (_case, text) => {
    expect(parseReplyFormAnswers(form, text)).toBeNull()
  })
})

const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAIAAAADCAYAAAC56t6BAAAAAElFTkSuQmCC'
/**
 * Has no `preview`, width or height, so there is nothing to show until a resolver returns a URL.
 */
const ref = { threadId: 't', itemId: 'i', mime: 'image/png', bytes: 1, path: ['result'] }

describe('images of a tool call', () => {
  const remote = { images: [{ __quorvaneImageRef: ref }], args: { prompt: 'A red fox!' } }

  it('are shown with their size, or as a placeholder until they are loaded', () => {
    // The payload states no size, so 2 by 3 must come from the image data. It has no caption
    // either, hence the default `alt`.
    const [inline] = toolItemDisplayImages({ result: { image: PNG } })
    expect(inline).toMatchObject({ width: 2, height: 3, alt: 'Image', src: `data:image/png;base64,${PNG}` })
    // A resolver that returns an empty string means that the image is still loading.
    const pending = toolItemDisplayImages(remote, () => '', { pendingAsPlaceholder: true })
    expect(pending).toMatchObject([{ src: '', pending: true, alt: 'A red fox!', fileName: 'a-red-fox.png' }])
    expect(toolItemDisplayImages(remote, () => '')).toEqual([])
    expect(toolItemDisplayImages(remote, () => '/x.png')).toMatchObject([{ src: '/x.png', remoteRef: ref }])
  })

  it("aren't shown if the call failed or only read the user's attachment", () => {
    expect(toolItemDisplayImages({ ...remote, status: 'error' })).toEqual([])
    const read = { name: 'Read', args: { path: '/mine.png' }, result: PNG }
    expect(toolItemDisplayImages(read, undefined, { userAttachmentPaths: new Set(['/mine.png']) })).toEqual(
      [],
    )
  })
})

// The name is the last part of the URL's path, decoded and without the query. A colon becomes a
// hyphen, and a missing extension becomes `png`. `jpeg` stays in the name although the extension
// is normalized to `jpg`. A data URL has no name, so the caption supplies it. The stray percent
// sign in `100%.gif` can't be decoded and is kept.
it.each([
  ['https://a.b/x/my%20cat.jpeg?size=1', 'my cat.jpeg', 'jpg'],
  ['https://a.b/x/12:30', '12-30.png', 'png'],
  ['data:image/webp;base64,AA', 'a-cat.webp', 'webp'],
  ['https://a.b/100%.gif', '100%.gif', 'gif'],
])('saves %s as %s', (url, fileName, extension) => {
  expect(imageFileInfo(url, 'A cat')).toMatchObject({ fileName, extension })
  expect(generatedImageFileName('…', 'png')).toBe('generated-image.png')
})

it('lists the videos that a tool call returned or read, without duplicates', () => {
  const call = (payload: object): RuntimeItem => ({
    ...message({ status: 'success', ...payload }),
    type: 'tool_call',
  })
  const resource = (uri: string) => ({ type: 'resource_link', uri, name: 'Clip' })
  const result = {
    content: [resource('https://a.b/x.mp4'), resource('https://a.b/x.mp4'), resource('ftp://a/x.mp4')],
  }
  expect(toolItemVideos(call({ result }))).toEqual([{ src: 'https://a.b/x.mp4', name: 'Clip' }])
  const locations = [{ path: 'C:\\a.webm' }, { path: 'C:\\a.webm' }, { path: 'b.ts' }]
  expect(toolItemVideos(call({ kind: 'read', locations }))).toEqual([
    { src: 'C:\\a.webm', name: 'a.webm', mimeType: 'video/webm' },
  ])
  // The same result yielded a video above, so here the kind of the call alone excludes it.
  expect(toolItemVideos(call({ kind: 'search', result }))).toEqual([])
})

// The URL parser empties the host `localhost` in a `file:` URL, while another host becomes the
// start of a network path. The host of a `quorvane-local:` URL is dropped, because that URL is
// parsed as HTTP.
it.each([
  ['file:///C:/my%20app/a.ts', 'C:/my app/a.ts'],
  ['file://localhost/a.ts', '/a.ts'],
  ['file://server/share/a.ts', '//server/share/a.ts'],
  ['quorvane-local://local/a%20b.ts', '/a b.ts'],
])('converts the file URL %s to the path %s', (text, path) => {
  expect(fileUrlToPath(text)).toBe(path)
})

it('returns a path as it is, and nothing for a malformed file URL', () => {
  expect(fileUrlToPath('src/a.ts')).toBe('src/a.ts')
  // `%zz` makes `decodeURIComponent` throw, which the helper turns into undefined.
  expect(fileUrlToPath('file:///%zz')).toBeUndefined()
})
