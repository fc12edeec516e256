import { isRecord } from '../../helpers/isRecord.ts'
import { valueAtPath } from '../../helpers/valueAtPath.ts'
import { MCP_APP_RESOURCE_MAX_BYTES } from '../../wire/sandboxPage.ts'

const MIME_TYPE = 'text/html;profile=mcp-app'
const MAX_BLOB_LENGTH = 4 * Math.ceil(MCP_APP_RESOURCE_MAX_BYTES / 3)

/** The user interface that an MCP server provides for a tool. */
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
  if (typeof mimeType !== 'string' || mimeType.replace(/\s/g, '').toLowerCase() !== MIME_TYPE)
    return undefined
  const text = value.text ?? decodeBlob(value.blob)
  if (typeof text !== 'string' || !text.trim() || !fitsBytes(text)) return undefined
  return { uri, mimeType: MIME_TYPE, text, ...(isRecord(_meta) && { _meta }) }
}

export const fitsBytes = (text: string, limit = MCP_APP_RESOURCE_MAX_BYTES): boolean =>
  text.length <= limit && new TextEncoder().encode(text).length <= limit

function decodeBlob(blob: unknown): string | undefined {
  if (typeof blob !== 'string' || blob.length > MAX_BLOB_LENGTH) return undefined
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(
      Uint8Array.from(atob(blob), (byte) => byte.charCodeAt(0)),
    )
  } catch {
    return undefined
  }
}

type Tool = { _meta?: unknown }
/** Sends a request to the tool's server and returns the result. */
export type AskMcpServer = (method: string, params: Record<string, unknown>) => Promise<unknown>

/** Returns the URI under which the tool's server has the user interface for its results. */
export function toolUiResourceUri({ _meta }: Tool): string | undefined {
  const uri = valueAtPath(_meta, ['ui', 'resourceUri']) ?? valueAtPath(_meta, ['ui/resourceUri'])
  return typeof uri === 'string' && uri.startsWith('ui://') ? uri : undefined
}

export async function readToolUiResource(ask: AskMcpServer, tool: Tool): Promise<McpAppResource | undefined> {
  const uri = toolUiResourceUri(tool)
  if (!uri) return undefined
  const contents = valueAtPath(await ask('resources/read', { uri }), ['contents'])
  const resource = listOf(contents)
    .filter((content) => valueAtPath(content, ['uri']) === uri)
    .map(parseMcpAppResource)
    .find(Boolean)
  if (!resource || resource._meta?.ui !== undefined) return resource
  // Some servers declare the addresses that the page may load only in their list of resources, so read that
  // too.
  const listed = await ask('resources/list', {}).catch(() => undefined)
  const entry = listOf(valueAtPath(listed, ['resources'])).find((one) => valueAtPath(one, ['uri']) === uri)
  const ui = valueAtPath(entry, ['_meta', 'ui'])
  return ui === undefined ? resource : { ...resource, _meta: { ...resource._meta, ui } }
}

/** Adds the tool's user interface to the result, if there is one and the result doesn't include it yet. */
export async function attachToolUiResource<Result>(
  ask: AskMcpServer,
  tool: Tool,
  result: Result,
): Promise<Result> {
  if (!isRecord(result) || result.isError === true || findMcpAppResource(result)) return result
  const resource = await readToolUiResource(ask, tool).catch(() => undefined)
  return resource
    ? { ...result, content: [...listOf(result.content), { type: 'resource', resource }] }
    : result
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
