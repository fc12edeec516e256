import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import { Parser } from 'htmlparser2'
import ipaddr from 'ipaddr.js'
import { checkedLookup, isPublicAddress } from './publicAddresses.ts'

type LinkMetadata = { title: string | null; description: string | null }

const UNKNOWN: LinkMetadata = { title: null, description: null }
const MAX_BYTES = 256 * 1024
const MAX_REDIRECTS = 5
const TIME_LIMIT_MS = 8000

/** What a web page calls itself. Addresses come from agents' text, so this machine and its networks are never asked. */
export async function resolveLinkMetadata(
  address: string,
  gone: AbortSignal,
  mayConnect = isPublicAddress,
): Promise<LinkMetadata> {
  const signal = AbortSignal.any([gone, AbortSignal.timeout(TIME_LIMIT_MS)])
  try {
    let url = new URL(address)
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const response = await open(url, signal, mayConnect)
      const { statusCode = 0, headers } = response
      if (statusCode === 200 && /html/i.test(headers['content-type'] ?? ''))
        return readPageMetadata(await readStart(response))
      response.destroy()
      if (statusCode < 300 || statusCode >= 400 || !headers.location) break
      url = new URL(headers.location, url)
    }
  } catch {
    // Refused, unreachable or too slow: a link needs no title.
  }
  return UNKNOWN
}

function open(
  url: URL,
  signal: AbortSignal,
  mayConnect: (address: string) => boolean,
): Promise<IncomingMessage> {
  const host = url.hostname.replace(/^\[|\]$/g, '')
  // An address written as numbers is not looked up.
  if (
    !/^https?:$/.test(url.protocol) ||
    url.username ||
    url.password ||
    (ipaddr.isValid(host) && !mayConnect(host))
  ) {
    throw new Error('Not a public page.')
  }
  const headers = { accept: 'text/html', 'user-agent': 'Quorvane (link preview)' }
  return new Promise((resolve, reject) => {
    const client = url.protocol === 'https:' ? https : http
    client
      .get(url, { agent: false, lookup: checkedLookup(mayConnect), headers, signal }, resolve)
      .on('error', reject)
  })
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
