import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { HostError, notFound } from '../http/hostError.ts'
import { RawAnswer } from '../http/route.ts'

/** Sends a file, or the byte range that a media player requests when the user seeks. */
export async function fileAnswer(place: string, type: string, range: string | undefined): Promise<RawAnswer> {
  const found = await stat(place).catch(() => undefined)
  if (!found?.isFile()) throw notFound('This file no longer exists.')
  const { size } = found
  const headers = {
    'content-type': type,
    'cache-control': 'private, no-cache',
    'accept-ranges': 'bytes',
    // SVG images can contain scripts, which must not run with the page's permissions.
    ...(type === 'image/svg+xml' && {
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
    }),
  }
  const part = parseRange(range, size)
  if (!part) {
    // Read no further than the announced length. If the file grows meanwhile, as logs do, the extra bytes
    // would corrupt the next response on the same connection.
    const body = size === 0 ? '' : createReadStream(place, { end: size - 1 })
    return new RawAnswer(body, { ...headers, 'content-length': size })
  }
  const { start, end } = part
  const partHeaders = { 'content-length': end - start + 1, 'content-range': `bytes ${start}-${end}/${size}` }
  return new RawAnswer(createReadStream(place, { start, end }), { ...headers, ...partHeaders }, 206)
}

/**
 * Supports a single range, as media players request it. Returns undefined for all other forms, and the whole
 * file is sent, which HTTP allows.
 */
function parseRange(range: string | undefined, size: number): { start: number; end: number } | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? []
  if (first === '' && last === '') return undefined
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1)
  if (start <= end) return { start, end }
  throw new HostError(416, 'range_not_satisfiable', 'The file is shorter than that.')
}
