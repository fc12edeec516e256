import type { IncomingMessage } from 'node:http'
import { Parser } from 'htmlparser2'
import { askPublicSite } from './askPublicSite.ts'
import { isPublicAddress } from './publicAddresses.ts'
import { withTimeLimit } from '../withTimeLimit.ts'

type LinkMetadata = { title: string | null; description: string | null }

const UNKNOWN: LinkMetadata = { title: null, description: null }
const MAX_BYTES = 256 * 1024
const TIME_LIMIT_MS = 8000

/**
 * Returns a web page's metadata, such as its title. Never sends requests to this machine or its networks,
 * because the addresses come from agents' text.
 */
export async function resolveLinkMetadata(
  address: string,
  gone: AbortSignal,
  mayConnect = isPublicAddress,
): Promise<LinkMetadata> {
  const signal = withTimeLimit(gone, TIME_LIMIT_MS)
  const headers = { accept: 'text/html', 'user-agent': 'Quorvane (link preview)' }
  try {
    const response = await askPublicSite(address, { headers, signal, mayConnect })
    if (/html/i.test(response.headers['content-type'] ?? ''))
      return readPageMetadata(await readStart(response))
    response.destroy()
  } catch {
    // Ignore sites that refuse, can't be reached or are too slow: a link can be shown without its title.
  }
  return UNKNOWN
}

async function readStart(response: IncomingMessage): Promise<string> {
  let bytes = Buffer.alloc(0)
  for await (const chunk of response) {
    bytes = Buffer.concat([bytes, chunk as Buffer])
    if (bytes.length >= MAX_BYTES) break
  }
  const charset = /charset=["']?([\w-]+)/i.exec(
    `${response.headers['content-type']} ${bytes.toString('latin1', 0, 1024)}`,
  )?.[1]
  return new TextDecoder(charset).decode(bytes.subarray(0, MAX_BYTES))
}

function readPageMetadata(html: string): LinkMetadata {
  const meta = new Map<string, string>()
  let title: string | undefined
  let isInTitle = false
  new Parser({
    onopentag(tag, { name, property = name, content }) {
      isInTitle = tag === 'title' && title === undefined
      if (tag === 'meta' && property && content) meta.set(property.toLowerCase(), content)
    },
    ontext(text) {
      if (isInTitle) title = (title ?? '') + text
    },
    onclosetag: () => (isInTitle = false),
  }).end(html)
  const tidy = (text = '', length: number) => text.replace(/\s+/g, ' ').trim().slice(0, length) || null
  return {
    title: tidy(meta.get('og:title') ?? title, 300),
    description: tidy(meta.get('og:description') ?? meta.get('description'), 600),
  }
}
