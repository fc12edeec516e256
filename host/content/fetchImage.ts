import { HostError } from '../http/hostError.ts'
import { askPublicSite } from './askPublicSite.ts'
import { NotPublicError } from './publicAddresses.ts'
import { withTimeLimit } from '../withTimeLimit.ts'

const MAX_BYTES = 20 * 1024 * 1024
const TIME_LIMIT_MS = 20_000
const IMAGE_TYPE = /^image\/[\w.+-]+$/

/**
 * Loads an image from the web for a client's page. The page itself may not load any, because agents and
 * strangers choose the addresses, and each request could leak data to a site.
 */
export async function fetchImage(
  { url, isOwnNetwork }: { url: string; isOwnNetwork?: boolean | undefined },
  gone: AbortSignal,
): Promise<{ dataUrl: string }> {
  const signal = withTimeLimit(gone, TIME_LIMIT_MS)
  const headers = { accept: 'image/*', 'user-agent': 'Quorvane (image)' }
  try {
    const response = await askPublicSite(url, { headers, signal, isKnownSite: isOwnNetwork })
    const type = response.headers['content-type']?.split(';', 1)[0]!.trim().toLowerCase() ?? ''
    if (!IMAGE_TYPE.test(type)) {
      response.destroy()
      throw new HostError(415, 'unsupported_media_type', 'There is no image at this address.')
    }
    const chunks: Buffer[] = []
    let size = 0
    for await (const chunk of response as AsyncIterable<Buffer>) {
      size += chunk.length
      if (size > MAX_BYTES)
        throw new HostError(413, 'image_too_large', 'This image is too large to be shown.')
      chunks.push(chunk)
    }
    return { dataUrl: `data:${type};base64,${Buffer.concat(chunks).toString('base64')}` }
  } catch (error) {
    if (error instanceof HostError) throw error
    if (error instanceof NotPublicError)
      throw new HostError(403, 'own_network', "This image is in the host's own network.")
    throw new HostError(502, 'image_unreachable', "The image's site can't be reached.", { cause: error })
  }
}
