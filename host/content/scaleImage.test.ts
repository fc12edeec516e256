import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { thumbnailOf } from './scaleImage.ts'

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'teal' } })

async function thumbnailSize(contents: Buffer | string, type: string, edge: number) {
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-scale-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  await writeFile(join(folder, 'image'), contents)
  const thumbnail = await thumbnailOf(join(folder, 'image'), type, edge)
  const size = thumbnail && (await sharp(thumbnail.bytes).metadata())
  return size && `${size.width}x${size.height}`
}

const wide = await picture(800, 400).png().toBuffer()
const turned = await picture(800, 400).withMetadata({ orientation: 6 }).jpeg().toBuffer()
const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="800" height="400"/>'

it.each([
  ['covers the requested square', wide, 'image/png', 100, '200x100'],
  ['is never larger than the image', wide, 'image/png', 1000, '800x400'],
  ['shows a rotated photo upright', turned, 'image/jpeg', 100, '100x200'],
  ['is not made from an SVG', drawing, 'image/svg+xml', 100, undefined],
  ['is not made from an SVG that claims to be a PNG', drawing, 'image/png', 100, undefined],
  ['is not made if the requested size is not a number', wide, 'image/png', NaN, undefined],
])('a thumbnail %s', async (_name, contents, type, edge, size) => {
  expect(await thumbnailSize(contents, type, edge)).toBe(size)
})
