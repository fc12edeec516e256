import { isRecord } from '../helpers/isRecord.ts'
import { parseUrl } from '../helpers/parseUrl.ts'

/* What the client and the host agree on about the page in which foreign HTML runs. */

export const MCP_APP_SANDBOX_PATH = '/mcp-apps/sandbox/v1'
export const MCP_APP_RESOURCE_MAX_BYTES = 262_144
/** What the client puts before it. */
export const MCP_APP_GUARD_MAX_BYTES = 4096

/** Methods that begin so are between the app and the sandbox page; what runs inside neither sends nor gets them. */
export const SANDBOX_METHODS = 'ui/notifications/sandbox-'
export const SANDBOX_PROXY_READY = `${SANDBOX_METHODS}proxy-ready`
export const SANDBOX_RESOURCE_READY = `${SANDBOX_METHODS}resource-ready`

const LISTS = ['connectDomains', 'resourceDomains', 'frameDomains', 'baseUriDomains'] as const
const MAX_DOMAINS = 32

export type DeclaredDomains = Partial<Record<(typeof LISTS)[number], string[]>> & {
  /** The page may load published libraries. */
  usesLibraries?: true
}

/** Where the public hosts keep libraries. The rest of them could be told things. */
const LIBRARIES = [
  'https://cdn.jsdelivr.net/npm/',
  'https://cdn.jsdelivr.net/gh/',
  'https://cdnjs.cloudflare.com/ajax/libs/',
  'https://unpkg.com/',
]

/** Keeps bare origins only: each ends up in a header, where anything else could add a directive. */
export function sanitizeMcpAppCsp(declared: unknown): DeclaredDomains {
  if (!isRecord(declared)) return {}
  const domains: DeclaredDomains = declared.usesLibraries === true ? { usesLibraries: true } : {}
  for (const list of LISTS) {
    const entries = declared[list]
    if (!Array.isArray(entries) || entries.length > MAX_DOMAINS) continue
    domains[list] = entries
      .filter(isOrigin)
      .filter((origin) => list === 'connectDomains' || origin.startsWith('http'))
  }
  return domains
}

function isOrigin(entry: unknown): entry is string {
  if (typeof entry !== 'string' || entry.length > 256) return false
  const isBare = /^(?:http|ws)s?:\/\/(?:\*\.)?[\w.:[\]-]+\/?$/.test(entry)
  return isBare && parseUrl(entry.replace('://*.', '://wildcard.')) !== undefined
}

export function buildMcpAppCsp({
  connectDomains,
  resourceDomains = [],
  frameDomains,
  baseUriDomains,
  usesLibraries,
}: DeclaredDomains): string {
  const resources = [...resourceDomains, ...(usesLibraries ? LIBRARIES : [])].join(' ')
  const only = (origins: string[] = []) => origins.join(' ') || "'none'"
  return [
    'sandbox allow-scripts',
    "default-src 'none'",
    `script-src 'unsafe-inline' ${resources}`,
    `style-src 'unsafe-inline' ${resources}`,
    `img-src data: blob: ${resources}`,
    `font-src data: ${resources}`,
    `media-src data: blob: ${resources}`,
    `connect-src ${only(connectDomains)}`,
    `frame-src ${only(frameDomains)}`,
    `base-uri ${only(baseUriDomains)}`,
    "object-src 'none'",
    "form-action 'none'",
  ].join('; ')
}

/**
 * For browsers that know this second policy. The one above lets a page announce a connection to any site, whose name could
 * hold what an agent has read, and looks at no query. Where redirects lead is checked above.
 */
export function buildMcpAppAllowlist({
  connectDomains = [],
  resourceDomains = [],
  usesLibraries,
}: DeclaredDomains): string {
  const patterns = [...connectDomains, ...resourceDomains].map(
    (origin) => `"${origin.replace(/^(http|ws):/, '$1{s}?:').replace(/\/$/, '')}/*"`,
  )
  // Ending with a question mark, a pattern matches only addresses without a query.
  if (usesLibraries) patterns.push(...LIBRARIES.map((folder) => `"${folder}*\\\\?"`))
  return `(${patterns.join(' ')});redirects=allow`
}
