import { RawAnswer } from '../http/route.ts'

export type ScaledImage = { bytes: Buffer; type: string }

/** An image in a conversation is at most as wide as its column, on a screen of twice the density. */
const CARD = { width: 1840, height: 1280, fit: 'inside' } as const
const MAX_THUMBNAIL_PX = 1024

/** The small rendition that a request asks for with `variant=card`. Nothing where the image itself should be sent. */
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

/** Large enough to cover a square of that edge. */
export async function thumbnailOf(
  path: string,
  type: string,
  edge: number,
): Promise<ScaledImage | undefined> {
  const size = Math.min(Math.ceil(edge), MAX_THUMBNAIL_PX)
  return size > 0 ? scaleImage(path, type, { width: size, height: size, fit: 'outside' }) : undefined
}

type Box = { width: number; height: number; fit: 'inside' | 'outside' }

/** Files that are being scaled, for all who ask meanwhile. */
const running = new Map<string, Promise<ScaledImage | undefined>>()

/** Only photos and screenshots: an animation would stand still, and a drawing is small as it is. */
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
    // No build for this system, or a file that it can't read: the browser may still show the original.
    return undefined
  }
}

/** Of all pictures that are scaled at once. One with more of them is scaled alone. */
const MAX_PIXELS = 50_000_000
const waiting: { pixels: number; start: () => void }[] = []
let pixelsTaken = 0

/** Each takes memory for its pixels, and any device may ask for dozens. */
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
  // Its cache keeps files open, and misses that one was written anew.
  sharp.cache(false)
  // It goes by a file's contents, not its name, and these files come from agents: no other reader may run.
  sharp.block({ operation: ['VipsForeignLoad'] })
  sharp.unblock({ operation: ['VipsForeignLoadPng', 'VipsForeignLoadJpeg', 'VipsForeignLoadWebp'] })
  return sharp
}
