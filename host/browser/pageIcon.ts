import type { PageTarget } from './pageBrowser.ts'

const MOST_BYTES = 256 * 1024
/**
 * The maximum size of an SVG icon. Larger ones can't be scaled down like other images, because a page can
 * only convert them to pixels if its site's content policy allows that.
 */
const MOST_DRAWING_BYTES = 16 * 1024

const SHRINK = `async (data) => {
  const bytes = Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0))
  const image = await createImageBitmap(new Blob([bytes]))
  const scale = 32 / Math.max(image.width, image.height)
  const canvas = new OffscreenCanvas(32, 32)
  const [width, height] = [image.width * scale, image.height * scale]
  const context = canvas.getContext('2d')
  context.imageSmoothingQuality = 'high'
  context.drawImage(image, (32 - width) / 2, (32 - height) / 2, width, height)
  const small = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
  return btoa(String.fromCharCode(...small))
}`

/**
 * Returns the page's icon as a small data URL. The page's own browser loads it: a window or a phone that did
 * so would reveal itself to every site, and could be made to request any address in its network.
 */
export async function readPageIcon(
  page: PageTarget,
  call: (script: string, data: string) => Promise<string>,
  address: string,
): Promise<string> {
  const image = address.startsWith('data:') ? readDataAddress(address) : await load(page, address)
  const base64 = image?.data.toString('base64')
  if (!image || !base64) return ''
  if (!image.type.includes('svg')) return `data:image/png;base64,${await call(SHRINK, base64)}`
  return image.data.length > MOST_DRAWING_BYTES ? '' : `data:image/svg+xml;base64,${base64}`
}

type Image = { type: string; data: Buffer }

function readDataAddress(address: string): Image | undefined {
  const [, type = '', base64, data = ''] = /^data:([\w/+.-]*)[^,]*?(;base64)?,(.*)$/s.exec(address) ?? []
  if (data.length > MOST_BYTES) return undefined
  return { type, data: base64 ? Buffer.from(data, 'base64') : Buffer.from(decodeURIComponent(data)) }
}

type Loaded = { resource: { httpStatusCode?: number; stream?: string; headers?: Record<string, string> } }
type Piece = { data: string; base64Encoded?: boolean; eof: boolean }

/** Loads an icon from a web address. The browser accepts no other addresses here, such as data URLs. */
async function load(page: PageTarget, url: string): Promise<Image | undefined> {
  const { resource } = await page.send<Loaded>('Network.loadNetworkResource', {
    frameId: page.id,
    url,
    options: { disableCache: false, includeCredentials: true },
  })
  const { stream, httpStatusCode, headers = {} } = resource
  if (!stream) return undefined
  try {
    const pieces: Buffer[] = []
    for (let size = 0, isWhole = false; !isWhole;) {
      const piece = await page.send<Piece>('IO.read', { handle: stream, size: MOST_BYTES })
      const bytes = Buffer.from(piece.data, piece.base64Encoded ? 'base64' : 'utf8')
      pieces.push(bytes)
      size += bytes.length
      isWhole = piece.eof
      if (size > MOST_BYTES) return undefined
    }
    const [, type = ''] = Object.entries(headers).find(([name]) => /^content-type$/i.test(name)) ?? []
    return httpStatusCode === 200 ? { type: type.toLowerCase(), data: Buffer.concat(pieces) } : undefined
  } finally {
    await page.send('IO.close', { handle: stream })
  }
}
