import { isRecord } from '../helpers/isRecord.ts'
import { parseUrl } from '../helpers/parseUrl.ts'

/* What the client and the host have agreed on for the page that runs an MCP app's HTML. */

export const MCP_APP_SANDBOX_PATH = '/mcp-apps/sandbox/v1'
export const MCP_APP_RESOURCE_MAX_BYTES = 262_144
/** Maximum size of the code that the client puts in front of an MCP app's HTML. */
export const MCP_APP_GUARD_MAX_BYTES = 4096

/**
 * Prefix of the methods between client and sandbox page. The HTML of an MCP app can't send or receive them.
 */
export const SANDBOX_METHODS = 'ui/notifications/sandbox-'
export const SANDBOX_PROXY_READY = `${SANDBOX_METHODS}proxy-ready`
export const SANDBOX_RESOURCE_READY = `${SANDBOX_METHODS}resource-ready`

const LISTS = ['connectDomains', 'resourceDomains', 'frameDomains', 'baseUriDomains'] as const
const MAX_DOMAINS = 32

export type DeclaredDomains = Partial<Record<(typeof LISTS)[number], string[]>> & {
  /** Whether the page may load JavaScript libraries from a public CDN. */
  usesLibraries?: true
}

/**
 * The folders of public CDNs that contain libraries. Other addresses there are blocked, because a page could
 * send data to them.
 */
const LIBRARIES = [
  'https://cdn.jsdelivr.net/npm/',
  'https://cdn.jsdelivr.net/gh/',
  'https://cdnjs.cloudflare.com/ajax/libs/',
  'https://unpkg.com/',
]

/**
 * Removes everything except plain origins. These are written into a header, where anything else could add a
 * directive.
 */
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
 * Returns the `Connection-Allowlist` header, a second policy for browsers that support it. The content
 * security policy alone isn't enough: with `preconnect`, a page can still contact any site, whose name could
 * contain data that an agent has read, and the policy ignores queries. But it is still needed, because this
 * allowlist doesn't check redirects.
 */
export function buildMcpAppAllowlist({
  connectDomains = [],
  resourceDomains = [],
  usesLibraries,
}: DeclaredDomains): string {
  const patterns = [...connectDomains, ...resourceDomains].map(
    (origin) => `"${origin.replace(/^(http|ws):/, '$1{s}?:').replace(/\/$/, '')}/*"`,
  )
  // A pattern that ends with a question mark only matches addresses without a query, in which a page could
  // send data.
  if (usesLibraries) patterns.push(...LIBRARIES.map((folder) => `"${folder}*\\\\?"`))
  return `(${patterns.join(' ')});redirects=allow`
}
