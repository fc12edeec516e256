/*
 * Finds the HTML interface in a tool's result, checks it and prepares it to run without an origin.
 * Each embedded resource of the result goes through the same parser, which also accepts a single
 * resource directly. What fails a check becomes undefined, so the search takes the first valid
 * one.
 */
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { MCP_APP_RESOURCE_MAX_BYTES } from '../../../contracts/wire/sandboxPage.ts'
import { fitsBytes } from './McpAppFrameTransport.ts'

const MIME_TYPE = 'text/html;profile=mcp-app'
/**
 * Base64 uses 4 characters for each 3 bytes or part of them: 4 bytes need 8 characters. The limit
 * rejects a longer blob before it is decoded.
 */
const MAX_BLOB_LENGTH = 4 * Math.ceil(MCP_APP_RESOURCE_MAX_BYTES / 3)

/** The user interface that an MCP server ships with a tool. */
export type McpAppResource = {
  uri: string
  mimeType: typeof MIME_TYPE
  text: string
  _meta?: Record<string, unknown>
}

export function findMcpAppResource(result: unknown): McpAppResource | undefined {
  if (!isRecord(result) || result.isError === true || !Array.isArray(result.content)) return undefined
  return result.content
    .map((entry) =>
      isRecord(entry) && entry.type === 'resource' ? parseMcpAppResource(entry.resource) : undefined,
    )
    .find(Boolean)
}

export function parseMcpAppResource(value: unknown): McpAppResource | undefined {
  if (!isRecord(value)) return undefined
  const { uri, mimeType, _meta } = value
  if (typeof uri !== 'string' || !uri.startsWith('ui://')) return undefined
  // Ignores spaces and case, so `Text/HTML; profile=mcp-app` passes. The result carries the
  // normalised type.
  if (typeof mimeType !== 'string' || mimeType.replace(/\s/g, '').toLowerCase() !== MIME_TYPE)
    return undefined
  // A blob counts only if `text` is null or missing. An empty `text` isn't replaced by the blob,
  // and is rejected.
  const text = value.text ?? decodeBlob(value.blob)
  if (typeof text !== 'string' || !text.trim() || !fitsBytes(text)) return undefined
  return { uri, mimeType: MIME_TYPE, text, ...(isRecord(_meta) && { _meta }) }
}

function decodeBlob(blob: unknown): string | undefined {
  if (typeof blob !== 'string' || blob.length > MAX_BLOB_LENGTH) return undefined
  try {
    // `fatal` makes invalid UTF-8 throw instead of turning into replacement characters. Invalid
    // Base64 throws in `atob`, and both end as undefined.
    return new TextDecoder('utf-8', { fatal: true }).decode(
      Uint8Array.from(atob(blob), (byte) => byte.charCodeAt(0)),
    )
  } catch {
    return undefined
  }
}

/** Without an origin, reading cookies or databases throws, and many libraries do so as they start. */
const STORAGE_GUARD =
  `<script>if(origin==="null"){Object.defineProperty(document,"cookie",{get:()=>"",set(){}});` +
  `Object.defineProperty(window,"indexedDB",{value:undefined})}</script>`

export function hardenMcpAppHtml(html: string): string {
  // The pattern can match nothing, so `exec` never returns null. In `<!doctype
  // html><head><title>`, the script goes before `<title>`; before the doctype, it would put the
  // page into quirks mode.
  const [start] = /^(?:\s|<!--[\s\S]*?-->|<!doctype[^>]*>|<(?:html|head)(?:\s[^>]*)?>)*/i.exec(html)!
  const hardened = start + STORAGE_GUARD + html.slice(start.length)
  return fitsBytes(hardened) ? hardened : html
}
