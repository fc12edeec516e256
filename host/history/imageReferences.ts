import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import {
  classifyInlineImage,
  findInlineImages,
  toImageDataUrl,
} from '../../renderer/contracts/images/refs.ts'
import { imageDimensionsOf } from '../../renderer/contracts/images/dimensions/imageDimensionsOf.ts'
import { cardAnswer } from '../content/scaleImage.ts'
import { notFound } from '../http/hostError.ts'
import { RawAnswer } from '../http/route.ts'

/*
 * One screenshot is longer than a whole page of history. Pages only refer to large images, and clients fetch
 * those that they show.
 */

const LARGE_IMAGE_LENGTH = 4000

type Place = (string | number)[]

export function withImageReferences(threadId: string, item: HostRuntimeItem): HostRuntimeItem {
  let { payload } = item
  for (const { path, dataUrl, mime } of largeImagesOf(item)) {
    const bytes = Math.floor((base64Of(dataUrl).length * 3) / 4)
    const size = imageDimensionsOf(dataUrl, { kind: 'dataUrl', mime })
    payload = replaceAt(payload, path, {
      __quorvaneImageRef: { threadId, itemId: item.id, path, mime, bytes, ...size },
    })
  }
  return payload === item.payload ? item : { ...item, payload }
}

/**
 * Returns a large image that pages of the conversation leave out. The query's `path` says, as JSON, where the
 * image is in the item, which is a message or a tool call.
 */
export async function referencedImageAnswer(
  item: HostRuntimeItem | undefined,
  query: URLSearchParams,
): Promise<RawAnswer> {
  const image = item && largeImagesOf(item).find(({ path }) => JSON.stringify(path) === query.get('path'))
  if (!image) throw notFound('This image no longer exists.')
  const bytes = Buffer.from(base64Of(image.dataUrl), 'base64')
  const card = await cardAnswer(query, bytes, image.mime)
  return card ?? new RawAnswer(bytes, { 'content-type': image.mime, 'cache-control': 'private, no-cache' })
}

/**
 * Returns an item's large images, which clients fetch separately. Leaves out SVG images: they may contain
 * scripts, and a fetched image has the client's own origin.
 */
function largeImagesOf({ type, payload }: HostRuntimeItem) {
  const places: Place[] =
    type === 'assistant_message' && Array.isArray(payload.content)
      ? payload.content.map((_, index) => ['content', index, 'dataUrl'])
      : findInlineImages(payload).map(({ path }) => path)
  return places.flatMap((path) => {
    const text = valueAtPath(payload, path)
    const isLarge = typeof text === 'string' && text.length > LARGE_IMAGE_LENGTH && classifyInlineImage(text)
    const image = isLarge ? toImageDataUrl(text) : undefined
    return image && !image.mime.includes('svg') && image.dataUrl.startsWith(`data:${image.mime};base64,`)
      ? { ...image, path }
      : []
  })
}

const base64Of = (dataUrl: string) => dataUrl.slice(dataUrl.indexOf(',') + 1)

function replaceAt<Value>(holder: Value, [key, ...rest]: Place, replacement: unknown): Value {
  if (key === undefined) return replacement as Value
  const inner = replaceAt(valueAtPath(holder, [key]), rest, replacement)
  return (Array.isArray(holder) ? holder.with(Number(key), inner) : { ...holder, [key]: inner }) as Value
}
