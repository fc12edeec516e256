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

/** Only photos and screenshots: an animation would stand still, and a drawing is small as it is. */
async function scaleImage(
  source: string | Buffer,
  type: string,
  box: { width: number; height: number; fit: 'inside' | 'outside' },
): Promise<ScaledImage | undefined> {
  if (!/^image\/(?:png|jpeg|webp)$/.test(type)) return undefined
  try {
    const image = (await (library ??= loadLibrary()))(source)
    if (((await image.metadata()).pages ?? 1) > 1) return undefined
    const scaled = image.autoOrient().resize({ ...box, withoutEnlargement: true })
    return { bytes: await scaled.webp({ quality: 88, effort: 1 }).toBuffer(), type: 'image/webp' }
  } catch {
    // No build for this system, or a file that it can't read: the browser may still show the original.
    return undefined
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
