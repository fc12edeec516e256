import * as z from 'zod'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { flag, lazy, textUnits } from '../../contracts/kit.ts'
import { isOnInputGrid } from './native/formulas.ts'

/*
 * What the user has changed in a panel that an agent created: moved a slider, ticked items, sorted a table.
 * It is stored in this browser, in a document of limited size.
 */

export const MAX_ENTRIES = 128
export const MAX_DOCUMENT_BYTES = 262_144
const MAX_KEY_LENGTH = 1024
const MAX_INPUT = 1e12

const identifier = '[A-Za-z][A-Za-z0-9_-]{0,39}'
/**
 * Matches the position of a block in a visual. For a block inside a tab, that is the position of the tabs,
 * the tab's id, and the position in the tab.
 */
const blockPath = `\\d{1,2}(?:/${identifier}/\\d{1,2})?`

const text = (pattern: string) => z.string().regex(new RegExp(`^${pattern}$`))
const wholeNumber = (max: number) => z.int().min(0).max(max)
const inputValue = z.number().min(-MAX_INPUT).max(MAX_INPUT)

const FormerEntrySchema = lazy(() =>
  z.strictObject({
    /** The host that owns the thread. Without it, the entry is only kept until the page closes. */
    hostId: textUnits(1, 256).optional(),
    threadId: textUnits(1, 256),
    inputs: z.array(z.tuple([textUnits(0, 40), inputValue])).max(8),
    /** In percent. */
    zoom: z.number().min(75).max(200).multipleOf(25),
  }),
)

export const VisualUiViewStateSchema = lazy(() => {
  const chart = z.strictObject({
    hiddenSeries: z.array(wholeNumber(3)).max(4),
    point: wholeNumber(99),
    showTable: flag,
  })
  const table = z.strictObject({
    query: textUnits(0, 200),
    sort: z
      .strictObject({ column: wholeNumber(7), direction: z.enum(['ascending', 'descending']) })
      .optional(),
  })
  return FormerEntrySchema.extend({
    checked: z.array(z.tuple([text(`${blockPath}/${identifier}`), flag])).max(64),
    tabs: z.array(z.tuple([text(blockPath), text(identifier)])).max(6),
    charts: z.array(z.tuple([text(blockPath), chart])).max(12),
    tables: z.array(z.tuple([text(blockPath), table])).max(12),
  })
})
export type VisualUiViewState = z.infer<typeof VisualUiViewStateSchema>
/** The user's changes to each visual, keyed by `visualViewStateKey`. The oldest come first. */
export type VisualUiEntries = ReadonlyMap<string, VisualUiViewState>

const DocumentSchema = <Entry extends z.ZodType>(version: number, entry: Entry) =>
  z.strictObject({
    version: z.literal(version),
    entries: z.array(z.tuple([textUnits(0, MAX_KEY_LENGTH), entry])).max(MAX_ENTRIES),
  })

/**
 * Parses the stored changes to visuals. Returns undefined if any part is invalid: a newer version of the app
 * may have written them, so they must not be overwritten.
 */
export function parseVisualUiDocument(document: string): VisualUiEntries | undefined {
  const read = DocumentSchema(2, VisualUiViewStateSchema).safeParse(parseDocument(document))
  if (!read.success || !read.data.entries.every(([key, entry]) => isKeyOf(key, entry, 2))) return undefined
  return new Map(read.data.entries)
}

/** Parses what older versions of the app have stored, and converts it to the current format. */
export function parseFormerVisualUiDocument(document: string): VisualUiEntries | undefined {
  const read = DocumentSchema(1, FormerEntrySchema).safeParse(parseDocument(document))
  if (!read.success || !read.data.entries.every(([key, entry]) => isKeyOf(key, entry, 1))) return undefined
  return new Map(
    read.data.entries.map(([key, entry]) => [
      JSON.stringify([2, ...(JSON.parse(key) as unknown[]).slice(1)]),
      { ...entry, checked: [], tabs: [], charts: [], tables: [] },
    ]),
  )
}

export function buildVisualUiDocument(entries: VisualUiEntries): string {
  return JSON.stringify({ version: 2, entries: [...entries].filter(([, { hostId }]) => hostId) })
}

export function documentBytes(document: string): number {
  return new TextEncoder().encode(document).length
}

/** Returns the newest entries that fit into the limited storage. */
export function trimVisualUiEntries(entries: VisualUiEntries): VisualUiEntries {
  const kept = new Map(entries)
  for (const key of entries.keys()) {
    if (kept.size <= MAX_ENTRIES && documentBytes(buildVisualUiDocument(kept)) <= MAX_DOCUMENT_BYTES) break
    kept.delete(key)
  }
  return kept
}

/** Returns the stored value of an input if it is still valid, otherwise the input's default. */
export function clampNativeVisualInput(
  input: { min: number; max: number; step: number; value: number },
  stored: unknown,
): number {
  return typeof stored === 'number' && isOnInputGrid(input, stored) ? stored : input.value
}

function isKeyOf(key: string, entry: { hostId?: string; threadId: string }, version: number): boolean {
  const parts = parseJson(key)
  if (!Array.isArray(parts) || parts.length !== 6) return false
  const [keyVersion, hostId, threadId, place, ordinal, digest] = parts as unknown[]
  return (
    keyVersion === version &&
    (hostId ?? undefined) === entry.hostId &&
    threadId === entry.threadId &&
    typeof place === 'string' &&
    wholeNumber(5).safeParse(ordinal).success &&
    typeof digest === 'string' &&
    /^[0-9a-f]{64}$/.test(digest)
  )
}

function parseDocument(source: string): unknown {
  const isTooLarge = source.length > MAX_DOCUMENT_BYTES || documentBytes(source) > MAX_DOCUMENT_BYTES
  return isTooLarge ? undefined : parseJson(source)
}
