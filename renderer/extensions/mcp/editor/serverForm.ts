import { parseJson } from '../../../contracts/helpers/parseJson.ts'
import {
  isReservedMcpServerName,
  isValidMcpServerUrl,
  MCP_SERVER_NAME_PATTERN,
  type McpServerConfig,
  type McpServerTransport,
} from '../../../contracts/records/extensions/mcpServer.ts'
import { formatArguments, parseArguments } from './argumentsText.ts'

/** The fields of a server's form. Except for `enabled` and the connection type, all values are text. */
export type McpServerForm = {
  id: string
  name: string
  description: string
  enabled: boolean
  timeoutMs: string
  transportType: McpServerTransport['type']
  command: string
  argsText: string
  envText: string
  url: string
  headersText: string
}

export type McpServerValidationCode =
  | 'name-required'
  | 'name-invalid'
  | 'name-reserved'
  | 'name-duplicate'
  | 'command-required'
  | 'env-invalid'
  | 'url-required'
  | 'url-invalid'
  | 'headers-invalid'
  | 'timeout-invalid'

export type McpServerFormErrors = Partial<Record<keyof McpServerForm, McpServerValidationCode>>

export function blankMcpServerForm(): McpServerForm {
  return {
    id: crypto.randomUUID(),
    name: '',
    description: '',
    enabled: true,
    timeoutMs: '30000',
    transportType: 'stdio',
    command: '',
    argsText: '',
    envText: '',
    url: '',
    headersText: '',
  }
}

export function mcpServerToForm({ transport, ...server }: McpServerConfig): McpServerForm {
  const { id, name, description, enabled, timeoutMs } = server
  const form = { ...blankMcpServerForm(), id, name, description, enabled, timeoutMs: String(timeoutMs) }
  return transport.type === 'stdio'
    ? {
        ...form,
        command: transport.command,
        argsText: formatArguments(transport.args),
        envText: formatPairs(transport.env, '='),
      }
    : {
        ...form,
        transportType: transport.type,
        url: transport.url,
        headersText: formatPairs(transport.headers, ': '),
      }
}

/**
 * Converts a valid form to a server. The form has no field for the working directory, so it is taken from
 * `edited`.
 */
export function mcpServerFormToConfig(form: McpServerForm, edited?: McpServerConfig): McpServerConfig {
  const { id, enabled, transportType: type } = form
  const cwd = edited?.transport.type === 'stdio' ? edited.transport.cwd : undefined
  return {
    id,
    name: form.name.trim(),
    description: form.description.trim(),
    enabled,
    timeoutMs: Number(form.timeoutMs),
    transport:
      type === 'stdio'
        ? {
            type,
            command: form.command.trim(),
            args: parseArguments(form.argsText),
            env: parsePairs(form.envText, '=') ?? {},
            ...(cwd !== undefined && { cwd }),
          }
        : { type, url: form.url.trim(), headers: parsePairs(form.headersText, ':') ?? {} },
  }
}

/** Validates the form. `takenNames` are the names in the server's list, in lower case. */
export function validateMcpServerForm(
  form: McpServerForm,
  takenNames: ReadonlySet<string>,
  previousName?: string,
): { valid: boolean; errors: McpServerFormErrors } {
  const errors: McpServerFormErrors = {}
  const name = nameError(form.name.trim(), takenNames, previousName)
  if (name) errors.name = name
  if (!/^\+?\d+$/.test(form.timeoutMs.trim()) || !(Number(form.timeoutMs) > 0))
    errors.timeoutMs = 'timeout-invalid'
  if (form.transportType === 'stdio') {
    if (!form.command.trim()) errors.command = 'command-required'
    if (!parsePairs(form.envText, '=')) errors.envText = 'env-invalid'
  } else {
    if (!form.url.trim()) errors.url = 'url-required'
    else if (!isValidMcpServerUrl(form.url)) errors.url = 'url-invalid'
    if (!parsePairs(form.headersText, ':')) errors.headersText = 'headers-invalid'
  }
  return { valid: Object.keys(errors).length === 0, errors }
}

function nameError(
  name: string,
  takenNames: ReadonlySet<string>,
  previousName: string | undefined,
): McpServerValidationCode | undefined {
  if (!name) return 'name-required'
  if (!MCP_SERVER_NAME_PATTERN.test(name)) return 'name-invalid'
  if (isReservedMcpServerName(name)) return 'name-reserved'
  const key = name.toLowerCase()
  return takenNames.has(key) && key !== previousName?.trim().toLowerCase() ? 'name-duplicate' : undefined
}

const formatPairs = (pairs: Readonly<Record<string, string>>, separator: string) =>
  Object.entries(pairs)
    .map(([name, value]) => `${name}${separator}${needsQuotes(value) ? JSON.stringify(value) : value}`)
    .join('\n')

/**
 * Whether a value must be written in quotes, because it has several lines, such as a private key, or already
 * begins and ends with a quote.
 */
const needsQuotes = (value: string) => /[\r\n]|^".*"$/.test(value)

/**
 * Parses a text with one name and value per line, split at the first separator. Returns undefined if a name
 * is missing or duplicate.
 */
function parsePairs(text: string, separator: string): Record<string, string> | undefined {
  const pairs: Record<string, string> = {}
  for (const line of text.split(/\r?\n/)) {
    if (!line.trim()) continue
    const end = line.indexOf(separator)
    const name = line.slice(0, Math.max(end, 0)).trim()
    if (!name || Object.hasOwn(pairs, name)) return undefined
    const value = separator === ':' ? line.slice(end + 1).trim() : line.slice(end + 1)
    const unquoted = value.startsWith('"') ? parseJson(value) : undefined
    pairs[name] = typeof unquoted === 'string' ? unquoted : value
  }
  return pairs
}
