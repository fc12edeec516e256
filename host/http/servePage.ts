import type { Stats } from 'node:fs'
import { readFile, realpath, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import sirv from 'sirv'
import { isInside } from '../files/projectPath.ts'
import { NO_FOREIGN_FRAMES, pagePolicy } from './pagePolicy.ts'
import { requestUrl } from './requestUrl.ts'

export type PageServer = (request: IncomingMessage, response: ServerResponse) => Promise<void>

/** Content types worth compressing. Other images and fonts, and all sounds, are compressed already. */
const COMPRESSIBLE: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.ttf': 'font/ttf',
}

/**
 * The compression formats, in order of preference. Brotli runs at a low level, since the first visitor waits
 * for the compression.
 */
const ENCODINGS = {
  br: (bytes: Buffer) =>
    promisify(brotliCompress)(bytes, { params: { [constants.BROTLI_PARAM_QUALITY]: 4 } }),
  gzip: (bytes: Buffer) => promisify(gzip)(bytes),
  identity: async (bytes: Buffer) => bytes,
}
type Encoding = keyof typeof ENCODINGS
type Prepared = { body: Buffer; policy: string }

/**
 * Serves the built client. Paths without a file are client-side routes and get the page, except below
 * `assets/`: a page of an older build must get a 404 for its removed files. Files are checked on every
 * request, so a new build needs no restart.
 */
export function createPageServer(folder: string): PageServer {
  const sendAsItIs = sirv(folder, { dev: true, etag: true })
  /** Files compressed on first request, by encoding and path. */
  const kept = new Map<string, { etag: string; prepared: Promise<Prepared> }>()

  function prepare(file: string, encoding: Encoding, etag: string): Promise<Prepared> {
    const key = `${encoding} ${file}`
    const known = kept.get(key)
    if (known?.etag === etag) return known.prepared
    const prepared = readFile(file).then(async (bytes) => ({
      body: await ENCODINGS[encoding](bytes),
      policy: file.endsWith('.html') ? pagePolicy(bytes.toString('utf8')) : NO_FOREIGN_FRAMES,
    }))
    kept.set(key, { etag, prepared })
    prepared.catch(() => kept.delete(key))
    return prepared
  }

  return async (request, response) => {
    const refuse = (status: number, text: string) => {
      response
        .writeHead(status, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' })
        .end(text)
    }
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(405, 'Method not allowed')
    const { pathname } = requestUrl(request)
    const isAsset = pathname.startsWith('/assets/')
    const found =
      (await findFile(folder, pathname)) ?? (isAsset ? undefined : await findFile(folder, '/index.html'))
    if (!found && isAsset) return refuse(404, 'Not found')
    if (!found) return refuse(503, 'The client is not built yet. Stop the host and run npm start.')

    response.setHeader('x-content-type-options', 'nosniff')
    response.setHeader('cache-control', isAsset ? 'public, max-age=31536000, immutable' : 'no-cache')
    const type = COMPRESSIBLE[extname(found.file)]
    if (type === undefined) return sendAsItIs(request, response, () => refuse(404, 'Not found'))

    const encoding = chooseEncoding(request)
    const etag = `W/"${found.stats.size}-${found.stats.mtimeMs}"`
    const { body, policy } = await prepare(found.file, encoding, etag)
    const headers = { etag, vary: 'accept-encoding', 'content-security-policy': policy }
    if (request.headers['if-none-match'] === etag) return void response.writeHead(304, headers).end()
    if (encoding !== 'identity') response.setHeader('content-encoding', encoding)
    response.writeHead(200, { ...headers, 'content-type': type, 'content-length': body.length }).end(body)
  }
}

async function findFile(
  folder: string,
  pathname: string,
): Promise<{ file: string; stats: Stats } | undefined> {
  try {
    const file = join(folder, decodeURIComponent(pathname))
    const stats = isInside(folder, file) ? await stat(file) : undefined
    // Use the real path: on case-insensitive file systems, each spelling would
    // otherwise get its own cache entry.
    return stats?.isFile() ? { file: await realpath(file), stats } : undefined
  } catch {
    // The file is missing, or its name is invalid.
    return undefined
  }
}

function chooseEncoding({ headers }: IncomingMessage): Encoding {
  const accepted = String(headers['accept-encoding'])
    .split(',')
    .filter((entry) => !/;\s*q=0(\.0*)?\s*$/.test(entry))
    .map((entry) => entry.split(';')[0]!.trim())
  return (['br', 'gzip'] as const).find((encoding) => accepted.includes(encoding)) ?? 'identity'
}
