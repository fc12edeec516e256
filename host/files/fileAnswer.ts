import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { HostError, notFound } from '../http/hostError.ts'
import { RawAnswer } from '../http/route.ts'

/** Sends a file, or the part of it that a player asks for when somebody jumps to another place. */
export async function fileAnswer(place: string, type: string, range: string | undefined): Promise<RawAnswer> {
  const found = await stat(place).catch(() => undefined)
  if (!found?.isFile()) throw notFound('This file no longer exists.')
  const { size } = found
  const headers = {
    'content-type': type,
    'cache-control': 'private, no-cache',
    'accept-ranges': 'bytes',
    // Drawings may hold scripts, which must not run with the rights of this page.
    ...(type === 'image/svg+xml' && {
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
    }),
  }
  const part = parseRange(range, size)
  if (!part) {
    // One that grows meanwhile, as a log does, must not run into the next answer on the same connection.
    const body = size === 0 ? '' : createReadStream(place, { end: size - 1 })
    return new RawAnswer(body, { ...headers, 'content-length': size })
  }
  const { start, end } = part
  const partHeaders = { 'content-length': end - start + 1, 'content-range': `bytes ${start}-${end}/${size}` }
  return new RawAnswer(createReadStream(place, { start, end }), { ...headers, ...partHeaders }, 206)
}

/** Players ask for one part; any other form is answered with the whole file, as the protocol allows. */
function parseRange(range: string | undefined, size: number): { start: number; end: number } | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? []
  if (first === '' && last === '') return undefined
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1)
  if (start <= end) return { start, end }
  throw new HostError(416, 'range_not_satisfiable', 'The file is shorter than that.')
}
