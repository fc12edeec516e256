/*
 * Checks the rules by which tool calls are searched for images and file paths. Paths from
 * different notations are reduced to one comparable key, and a call's files then decide whether
 * its image is shown or is just an attachment. Image content may be a data URL, bare base64, SVG
 * source or a reference to an image on the host. The tables pair each input with its expected
 * result, including near misses that must be refused.
 */
import { describe, expect, it } from 'vitest'
import {
  classifyInlineImage,
  findInlineImages,
  findToolOutputImage,
  isAttachmentOnlyToolOutput,
  isReadImageToolCall,
  normalizeAttachmentPathKey,
  readToolImageRef,
  toImageDataUrl,
  toolCallImagePaths,
  toolOutputHasImage,
} from '../../contracts/images/refs.ts'
import { toolImageRefPath } from './toolImageRefPath.ts'

/** The first bytes of a PNG file. Their base64 text ends with "==". */
const png = 'iVBORw0KGgoAAAANSUhEUg=='
const pngUrl = `data:image/png;base64,${png}`
/**
 * The space and the slash in the ids make missing URL escaping visible in the request path
 * expected below.
 */
const ref = { threadId: 't 1', itemId: 'i/2', mime: 'image/png', bytes: 12, path: ['result', 'image'] }
const stored = { __quorvaneImageRef: ref }

// Different spellings of one file must give one key. Drive paths become lower case with forward
// slashes, and the WSL share and its distribution name are dropped. A trailing separator is
// removed, except from the root. Escapes in URLs are decoded, so `50%25` becomes `50%`, but a
// malformed one such as `50%.png` leaves the text as it is.
it.each([
  ['C:\\Shots\\A.png\\', 'c:/shots/a.png'],
  ['file:///C:/Shots/A%20b.png', 'c:/shots/a b.png'],
  ['file://localhost/tmp//a.png', '/tmp/a.png'],
  ['Quorvane-Local://local/tmp/50%25.png', '/tmp/50%.png'],
  ['/tmp/50%.png', '/tmp/50%.png'],
  ['file:///tmp/50%.png', '/tmp/50%.png'],
  ['\\\\wsl$\\Ubuntu\\home\\me\\a.png', '/home/me/a.png'],
  ['\\\\?\\UNC\\server\\share\\a.png', '/server/share/a.png'],
  ['\\\\?\\D:\\a.png', 'd:/a.png'],
  ['/', '/'],
])('normalizes the path %s to %s', (text, key) => {
  expect(normalizeAttachmentPathKey(text)).toBe(key)
})

it.each(['https://example.com/a.png', '  '])('does not treat "%s" as a path', (text) => {
  expect(normalizeAttachmentPathKey(text)).toBeUndefined()
})

describe('a tool that reads an image', () => {
  // Case and surrounding spaces don't matter, and any one of the three fields is enough.
  it.each([{ kind: ' Read ' }, { name: 'Read File' }, { title: 'Viewing image: /tmp/a.png' }])(
    'is recognized by %o',
    (call) => {
      expect(isReadImageToolCall(call)).toBe(true)
    },
  )

  // A name that denotes another tool outweighs the kind, and "Read" must be a whole word in the
  // title.
  it.each([{ kind: 'read', name: 'take_screenshot' }, { title: 'Reader' }])(
    'is not confused with another tool: %o',
    (call) => {
      expect(isReadImageToolCall(call)).toBe(false)
    },
  )

  // Paths in the arguments win over the title, so `/tmp/other.png` is missing from the last
  // result. That case also trims spaces, skips the web address, the number and the null, and lists
  // `/tmp/a.png` once although two fields name it.
  it.each([
    [{ title: 'Read /tmp/a.png' }, ['/tmp/a.png']],
    [{ result: 'Read image file `/tmp/a.png` (12 KB)' }, ['/tmp/a.png']],
    [
      {
        title: 'Read /tmp/other.png',
        args: { path: ' /tmp/a.png ', uri: 'https://example.com/b.png', files: ['/tmp/c.png', 1] },
        locations: [{ path: '/tmp/a.png' }, null],
      },
      ['/tmp/a.png', '/tmp/c.png'],
    ],
  ])('names its files in %j: %j', (call, paths) => {
    expect(toolCallImagePaths(call)).toEqual(paths)
  })

  const attachment = '/home/me/.quorvane-beta/attachments/t1/a.png'
  it.each([
    ['no image if it read only an attachment', [attachment], true],
    [
      'no image if it names the same attachment by its full and its relative path',
      [attachment, 'a.png'],
      true,
    ],
    ['no image if it read only a file that the user attached without copying it', ['/tmp/mine.png'], true],
    ['its image if it read an attachment and another file', [attachment, '/tmp/other.png'], false],
    ['its image if it read an attachment and a web page', [attachment, 'https://example.com/a.png'], false],
    ['its image if it names no files', [], false],
  ])('shows %s', (_name, files, isAttachmentOnly) => {
    // The call carries an image in every case, so the files it names alone decide whether the
    // image counts as output. The set holds files that the user attached from their original
    // place.
    const call = { kind: 'read', args: { files }, images: [pngUrl] }
    expect(isAttachmentOnlyToolOutput(call, new Set(['/tmp/mine.png']))).toBe(isAttachmentOnly)
    expect(toolOutputHasImage(call, new Set(['/tmp/mine.png']))).toBe(!isAttachmentOnly)
  })
})

it.each([
  [pngUrl, { kind: 'dataUrl', mime: 'image/png' }],
  ['  <svg viewBox="0 0 1 1"/>', { kind: 'rawSvg', mime: 'image/svg+xml' }],
  [png, { kind: 'base64', mime: 'image/png' }],
])('recognizes the inline image %j as %j', (text, classification) => {
  expect(classifyInlineImage(text)).toEqual(classification)
})

// A data URL needs content after the comma, bare base64 may not start with a space, and sharing
// the first letters of a PNG isn't enough.
it.each(['data:image/png;base64, ', ` ${png}`, 'iVy league'])('finds no inline image in %j', (text) => {
  expect(classifyInlineImage(text)).toBeUndefined()
})

// The URL-safe text has 18 characters, so besides replacing `_` and `-` it needs two `=` to reach
// a multiple of four. The type comes from the bytes where they contradict the declared one.
it.each([
  ['a PNG data URL', pngUrl, pngUrl],
  ['URL-safe base64 without padding', '_9j_4AAQSkZJRgAB-A', 'data:image/jpeg;base64,/9j/4AAQSkZJRgAB+A=='],
  ['an image with the wrong type', `data:image/jpeg;base64,${png}`, pngUrl],
  ['SVG source', 'data:text/plain,<svg></svg> ', 'data:text/plain,<svg></svg>'],
])('converts %s to the image data URL $2', (_name, text, dataUrl) => {
  expect(toImageDataUrl(text)?.dataUrl).toBe(dataUrl)
})

// Five characters can't be complete base64, since a remainder of one after groups of four encodes
// no whole byte.
it.each([
  ['text in base64', `data:text/plain;base64,${btoa('hello')}`],
  ['incomplete base64', 'iVBOR'],
  ['only padding', '===='],
])('does not convert %s to an image data URL', (_name, text) => {
  expect(toImageDataUrl(text)?.dataUrl).toBeUndefined()
})

it('finds inline images in all places where tools return them', () => {
  const call = {
    images: ['no image', pngUrl],
    result: { text: 'done', image: png, content: [{ type: 'image', data: png }, png], output: 'text' },
  }
  // Each path leads to the image's place in the original call, so skipped entries still count: the
  // image after 'no image' is `images.1`.
  expect(findInlineImages(call).map(({ path }) => path.join('.'))).toEqual([
    'images.1',
    'result.image',
    'result.content.0.data',
    'result.content.1',
  ])
})

it('finds a reference to an image that the host stores', () => {
  // `toBe` demands the stored object itself, not a copy. A reference is found inside a list, but
  // not when it is the result itself.
  expect(findToolOutputImage({ images: ['x', stored] })).toBe(ref)
  expect(findToolOutputImage({ result: { content: [stored] } })).toBe(ref)
  expect(findToolOutputImage({ result: stored })).toBeUndefined()
  expect(toolImageRefPath(ref)).toBe(
    '/api/threads/t%201/items/i%2F2/image?path=%5B%22result%22%2C%22image%22%5D',
  )
})

// Each case overrides one field of an otherwise valid reference, so a single bad field must be
// enough to reject it.
it.each([{ preview: 'https://example.com/a.png' }, { path: [] }, { bytes: '12' }, { mime: 'text/plain' }])(
  'rejects an image reference with %o',
  (wrong) => {
    expect(readToolImageRef({ __quorvaneImageRef: { ...ref, ...wrong } })).toBeUndefined()
  },
)
