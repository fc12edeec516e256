/*
 * Reads the bytes of an image from wherever its address points, and converts bytes to PNG. The
 * address decides the reader: the host for the app's own local schemes, the HTTP bridge for web
 * addresses, and the page's `fetch` for the rest.
 */
import { callHost } from '../../runtime/bridge.ts'
import { remoteHttpBridgeFetch } from '../../runtime/httpBridge/remoteHttpBridgeFetch.ts'
import { isWebUrl } from './localMediaUrls.ts'

const PNG_SIGNATURE = [137, 80, 78, 71]

export async function readImageBytes(url: string): Promise<Uint8Array> {
  if (/^(?:quorvane|embervale)-local:\/\//.test(url)) return callHost('readLocalImageFile', { url })
  // Read through the desktop shell if possible, because a page can only read from sites that allow it.
  const response = await (isWebUrl(url)
    ? remoteHttpBridgeFetch(url, { method: 'GET', headers: {}, certFingerprint: null })
    : fetch(url))
  if (response.ok) return new Uint8Array(await response.arrayBuffer())
  // The body won't be read, so let go of it. A failure to cancel is ignored, so that the caller
  // gets the error with the status.
  await response.body?.cancel().catch(() => undefined)
  throw new Error(`Failed to load image (${response.status})`)
}

/** Converts an image to PNG, because clipboards accept no other format. */
export async function toPng(bytes: Uint8Array, mime = ''): Promise<Uint8Array> {
  // Bytes that are already PNG are returned as the same array, not as a copy.
  if (PNG_SIGNATURE.every((byte, index) => bytes[index] === byte)) return bytes
  const url = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mime }))
  try {
    const image = Object.assign(new Image(), { src: url })
    await image.decode()
    const canvas = Object.assign(document.createElement('canvas'), {
      width: image.naturalWidth,
      height: image.naturalHeight,
    })
    const context = canvas.getContext('2d')
    // An image can decode and still have no size of its own, as some SVGs do. An empty canvas
    // can't be encoded.
    if (!context || !canvas.width || !canvas.height) throw new Error('Unable to decode image')
    context.drawImage(image, 0, 0)
    const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
    if (!png) throw new Error('Unable to encode image')
    return new Uint8Array(await png.arrayBuffer())
  } finally {
    // This also runs after an error. On success, the pixels are already on the canvas, so the
    // address is no longer needed.
    URL.revokeObjectURL(url)
  }
}
