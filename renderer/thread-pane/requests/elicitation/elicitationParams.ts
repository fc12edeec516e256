import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { parseUrl } from '../../../contracts/helpers/parseUrl.ts'
import { t } from '../../../frame/text/t.ts'
import { type ElicitationField, parseElicitationField } from './elicitationFields.ts'

export type ElicitationLink = { url: string; title: string }

/** A tool's request to fill in a small form, or to visit a page. */
export type ElicitationParams = { message: string; sourceText: string; _meta?: unknown } & (
  | { mode: 'form'; fields: ElicitationField[]; links: ElicitationLink[] }
  | { mode: 'url'; url: string; elicitationId: string }
)

/** Reads the form or address that a tool sends with its request. Some hosts wrap it in `elicitation`. */
export function readElicitation(details: unknown): ElicitationParams | undefined {
  const raw = isRecord(details) && isRecord(details.elicitation) ? details.elicitation : details
  return parseElicitationParams(raw, ({ serverName }) =>
    typeof serverName === 'string' && serverName ? serverName : t('The agent asks'),
  )
}

export function parseElicitationParams(
  raw: unknown,
  nameAsker: (raw: Record<string, unknown>) => string,
): ElicitationParams | undefined {
  if (!isRecord(raw) || typeof raw.message !== 'string') return undefined
  const sourceText = nameAsker(raw)
  if (!sourceText) return undefined
  const common = { message: raw.message, sourceText, ...('_meta' in raw && { _meta: raw._meta }) }
  const { mode, url, elicitationId, requestedSchema: schema, links } = raw
  if (mode === 'url') {
    return isOpenable(url) && typeof elicitationId === 'string'
      ? { mode, url, elicitationId, ...common }
      : undefined
  }
  if (mode !== 'form' || !isRecord(schema)) return undefined
  const { type = 'object', properties = {}, required } = schema
  if (type !== 'object' || !isRecord(properties)) return undefined
  const isRequired = (key: string) => Array.isArray(required) && required.includes(key)
  return {
    mode,
    fields: Object.entries(properties).map(([key, field]) =>
      parseElicitationField(key, field, isRequired(key)),
    ),
    links: Array.isArray(links) ? links.filter(isLink) : [],
    ...common,
  }
}

const isLink = (link: unknown): link is ElicitationLink =>
  isRecord(link) && typeof link.title === 'string' && isOpenable(link.url)

/** Rejects addresses with a user name or password, which can make an address look like another one. */
function isOpenable(address: unknown): address is string {
  const url = typeof address === 'string' ? parseUrl(address) : undefined
  return url !== undefined && /^https?:$/.test(url.protocol) && !url.username && !url.password
}
