import { formatMcpServersExport, parseMcpServersJson } from '../../../contracts/records/extensions/mcpJson.ts'
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { blankMcpServerForm, mcpServerToForm, validateMcpServerForm } from './serverForm.ts'
import { validationText } from './validationTexts.ts'

const PARSE_ERRORS: Record<'invalid-json' | 'invalid-shape' | 'invalid-server', Message> = {
  'invalid-json': msg("This isn't valid JSON."),
  'invalid-shape': msg('Enter exactly one server, with its name as the key.'),
  'invalid-server': msg("This server isn't valid. It needs a name, and a command or an address."),
}

/** Returns the initial text of the JSON editor: the server, or an example for a new one. */
export function formatServerJson(server: McpServerConfig | undefined): string {
  if (server) return formatMcpServersExport([server])
  const example = { 'my-server': { command: 'npx', args: ['-y', 'package-name'] } }
  return JSON.stringify({ mcpServers: example }, null, 2)
}

/** Adds the outer braces, which are missing in the snippets of many READMEs. */
const withBraces = (text: string) => (/^\s*"/.test(text) ? `{${text.replace(/,\s*$/, '')}}` : text)

export function readServerJson(
  text: string,
  id: string,
  takenNames: ReadonlySet<string>,
  previousName: string | undefined,
): { server: McpServerConfig } | { error: string } {
  const document = parseMcpServersJson(withBraces(text), () => id)
  if (!document.ok) {
    const [name, another] = document.code === 'invalid-server' ? document.names : []
    const named = { ...blankMcpServerForm(), ...(name !== undefined && !another && { name }) }
    const { errors } = validateMcpServerForm(named, takenNames, previousName)
    const nameError = named.name ? validationText(errors.name) : undefined
    return { error: nameError ?? t(PARSE_ERRORS[document.code]) }
  }
  const [server, another] = document.servers
  if (!server || another) return { error: t(PARSE_ERRORS['invalid-shape']) }
  const { valid, errors } = validateMcpServerForm(mcpServerToForm(server), takenNames, previousName)
  return valid ? { server } : { error: validationText(errors.name) ?? t(PARSE_ERRORS['invalid-server']) }
}
