/*
 * Builds tiny image files byte by byte, wraps them in data URLs and checks the size read from
 * them. The helpers for numbers and text feed the builders of PNG, JPEG, WebP and EXIF data. Each
 * text is classified first, because the reader needs its kind and type.
 */
import { expect, it } from 'vitest'
import { classifyInlineImage } from '../refs.ts'
import { imageDimensionsOf } from './imageDimensionsOf.ts'

const ascii = (text: string) => Array.from(text, (char) => char.charCodeAt(0))
const big = (value: number, bytes: number) =>
  Array.from({ length: bytes }, (_, index) => Math.floor(value / 256 ** (bytes - 1 - index)) % 256)
const little = (value: number, bytes: number) => big(value, bytes).reverse()
const zeros = (count: number) => Array.from<number>({ length: count }).fill(0)

const hex = (text: string) => [...Buffer.from(text.replaceAll(' ', ''), 'hex')]

/**
 * One directory entry with tag 0x0112, the orientation. The two zeros fill up its 4-byte value
 * field; without them the entry would be shorter than 12 bytes and be ignored.
 */
const exif = (orientation: number) => [
  ...ascii('MM'),
  ...hex('002a 00000008 0001 0112 0003 00000001'),
  ...big(orientation, 2),
  ...zeros(2),
]
const png = (...chunks: [string, number[]][]) => [
  ...ascii('\x89PNG\r\n\x1a\n'),
  ...[
    ['IHDR', [...big(400, 4), ...big(300, 4), 8, 6, 0, 0, 0]] as const,
    ...chunks,
    ['IDAT', []] as const,
  ].flatMap(([type, data]) => [...big(data.length, 4), ...ascii(type), ...data, ...zeros(4)]),
]
/**
 * The first segment's length counts its own two bytes and the six of the header, hence the 8. The
 * frame stores the height before the width.
 */
const jpeg = (orientation: number) => [
  ...hex('ffd8 ffe1'),
  ...big(exif(0).length + 8, 2),
  ...ascii('Exif\0\0'),
  ...exif(orientation),
  ...hex('ffc0 000b 08'),
  ...big(3000, 2),
  ...big(4000, 2),
  ...zeros(4),
]
/**
 * Width and height are stored less one, so 639 and 479 mean 640 x 480.
 */
const webp = (flags: number, ...more: number[]) => [
  ...ascii('RIFF'),
  ...zeros(4),
  ...ascii('WEBPVP8X'),
  ...little(10, 4),
  flags,
  ...zeros(3),
  ...little(639, 3),
  ...little(479, 3),
  ...more,
]

const dataUrl = (mime: string, bytes: number[]) =>
  `data:${mime};base64,${Buffer.from(bytes).toString('base64')}`

// A profile of 3000 bytes pushes the orientation beyond the first read of about 1024 bytes, so the
// second, longer read must find it. With 40,000 bytes even that read ends inside the profile, and
// the size from the header is used as it is.
it.each([
  ['a PNG', dataUrl('image/png', png()), '400 x 300'],
  ['a rotated PNG', dataUrl('image/png', png(['eXIf', exif(6)])), '300 x 400'],
  [
    'a rotated PNG whose orientation follows a large colour profile',
    dataUrl('image/png', png(['iCCP', zeros(3000)], ['eXIf', exif(6)])),
    '300 x 400',
  ],
  [
    'a PNG with a large colour profile and no orientation',
    dataUrl('image/png', png(['iCCP', zeros(40_000)])),
    '400 x 300',
  ],
  ['a rotated JPEG', dataUrl('image/jpeg', jpeg(8)), '3000 x 4000'],
  ['a JPEG that is not rotated', dataUrl('image/jpeg', jpeg(1)), '4000 x 3000'],
  ['a WebP', dataUrl('image/webp', webp(0)), '640 x 480'],
  [
    'a rotated WebP',
    dataUrl('image/webp', webp(8, ...ascii('EXIF'), ...little(exif(5).length, 4), ...exif(5))),
    '480 x 640',
  ],
  [
    'a GIF',
    dataUrl('image/gif', [...ascii('GIF89a'), ...little(20, 2), ...little(10, 2), ...zeros(8)]),
    '20 x 10',
  ],
  ['an SVG', '<svg viewBox="0 0 30 10" width="60px"></svg>', '60 x 20'],
  ['an SVG in a data URL', `data:image/svg+xml,${encodeURIComponent('<svg width="5" height="6">')}`, '5 x 6'],
])('reads the size of %s as $2', (_name, text, size) => {
  const dimensions = imageDimensionsOf(text, classifyInlineImage(text)!)
  expect(dimensions && `${dimensions.width} x ${dimensions.height}`).toBe(size)
})

it.each([
  ['a data URL without base64', 'data:image/png,abc'],
  ['a damaged file', dataUrl('image/png', [1, 2, 3])],
])('finds no size in %s', (_name, text) => {
  expect(imageDimensionsOf(text, classifyInlineImage(text)!)).toBeUndefined()
})
