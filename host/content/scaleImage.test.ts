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
  ['covers the square', wide, 'image/png', 100, '200x100'],
  ['never enlarges', wide, 'image/png', 1000, '800x400'],
  ['stands a photo upright', turned, 'image/jpeg', 100, '100x200'],
  ['leaves a drawing', drawing, 'image/svg+xml', 100, undefined],
  ['does not read a drawing that is named like a picture', drawing, 'image/png', 100, undefined],
  ['leaves the image when the size is no number', wide, 'image/png', NaN, undefined],
])('a thumbnail %s', async (_name, contents, type, edge, size) => {
  expect(await thumbnailSize(contents, type, edge)).toBe(size)
})
