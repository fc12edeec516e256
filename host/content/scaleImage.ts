import { RawAnswer } from '../http/route.ts'

export type ScaledImage = { bytes: Buffer; type: string }

/**
 * The largest size of images in a conversation: the width of its column, on a screen with twice the pixel
 * density.
 */
const CARD = { width: 1840, height: 1280, fit: 'inside' } as const
const MAX_THUMBNAIL_PX = 1024

/**
 * Returns the smaller version of an image that a request asks for with `variant=card`, or undefined if the
 * original should be sent.
 */
export async function cardAnswer(
  query: URLSearchParams,
  source: string | Buffer,
  type: string,
): Promise<RawAnswer | undefined> {
  const card = query.get('variant') === 'card' ? await scaleImage(source, type, CARD) : undefined
  return (
    card && new RawAnswer(card.bytes, { 'content-type': card.type, 'cache-control': 'private, no-cache' })
  )
}

/** Returns an image that is large enough to cover a square with this edge. */
export async function thumbnailOf(
  path: string,
  type: string,
  edge: number,
): Promise<ScaledImage | undefined> {
  const size = Math.min(Math.ceil(edge), MAX_THUMBNAIL_PX)
  return size > 0 ? scaleImage(path, type, { width: size, height: size, fit: 'outside' }) : undefined
}

type Box = { width: number; height: number; fit: 'inside' | 'outside' }

/** Files that are being scaled, so that simultaneous requests share the result. */
const running = new Map<string, Promise<ScaledImage | undefined>>()

/** Scales photos and screenshots only: animations would stop, and drawings are small anyway. */
async function scaleImage(source: string | Buffer, type: string, box: Box): Promise<ScaledImage | undefined> {
  if (!/^image\/(?:png|jpeg|webp)$/.test(type)) return undefined
  if (typeof source !== 'string') return scale(source, box)
  const key = JSON.stringify([source, box])
  const known = running.get(key)
  if (known) return known
  const scaling = scale(source, box).finally(() => running.delete(key))
  running.set(key, scaling)
  return scaling
}

async function scale(source: string | Buffer, box: Box): Promise<ScaledImage | undefined> {
  try {
    const image = (await (library ??= loadLibrary()))(source)
    const { pages = 1, width, height } = await image.metadata()
    if (pages > 1) return undefined
    const scaled = image.autoOrient().resize({ ...box, withoutEnlargement: true })
    const bytes = await withRoomFor(width * height, () => scaled.webp({ quality: 88, effort: 1 }).toBuffer())
    return { bytes, type: 'image/webp' }
  } catch {
    // The library has no build for this system, or can't read the file. The browser may still show the
    // original.
    return undefined
  }
}

/** Limits the memory for images that are scaled at the same time. A larger image is scaled alone. */
const MAX_PIXELS = 50_000_000
const waiting: { pixels: number; start: () => void }[] = []
let pixelsTaken = 0

/**
 * Delays `work` until there is enough memory for the image's pixels, because a client may request dozens of
 * images at once.
 */
async function withRoomFor<Result>(pixels: number, work: () => Promise<Result>): Promise<Result> {
  await new Promise<void>((start) => {
    waiting.push({ pixels, start })
    startWaiting()
  })
  try {
    return await work()
  } finally {
    pixelsTaken -= pixels
    startWaiting()
  }
}

function startWaiting(): void {
  for (let next = waiting[0]; next; next = waiting[0]) {
    if (pixelsTaken > 0 && pixelsTaken + next.pixels > MAX_PIXELS) return
    waiting.shift()
    pixelsTaken += next.pixels
    next.start()
  }
}

let library: ReturnType<typeof loadLibrary> | undefined

async function loadLibrary() {
  const { default: sharp } = await import('sharp')
  // The library's cache keeps files open, and doesn't notice that a file has changed.
  sharp.cache(false)
  // The library detects the format by a file's content, not by its name. These files come from agents, so
  // enable only the expected formats.
  sharp.block({ operation: ['VipsForeignLoad'] })
  sharp.unblock({ operation: ['VipsForeignLoadPng', 'VipsForeignLoadJpeg', 'VipsForeignLoadWebp'] })
  return sharp
}
