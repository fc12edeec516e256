import { isRecord } from '../helpers/isRecord.ts'
import * as z from 'zod'
import { valueAtPath } from '../helpers/valueAtPath.ts'
import { lazy, nonEmpty } from '../kit.ts'
import { IMAGE_BASE64_SIGNATURES } from '../wire/timings.ts'
import { decodeBase64Bytes, parseDataUrl, sniffImageMime, svgMimeOf } from './imageData.ts'

/*
 * Images in the results of tool calls. A result contains an image as text (a data URL, SVG source or plain
 * base64), or a reference if the host serves the image separately. Tools use many different forms, so these
 * functions accept any value and never throw.
 */

type Value = Readonly<Record<string, unknown>>
/** The path to a value in a tool call: object keys and list indexes. */
type Place = (string | number)[]

const ToolImageRefSchema = lazy(() =>
  z.looseObject({
    threadId: nonEmpty,
    itemId: nonEmpty,
    mime: z.string().startsWith('image/'),
    bytes: z.number(),
    /** The path to the image in the stored item: object keys and list indexes. */
    path: z.array(z.union([z.string(), z.number()])).min(1),
    /** A small version of the image. */
    preview: z
      .string()
      .regex(/^data:image\//i)
      .optional(),
  }),
)
export type ToolImageRef = z.infer<typeof ToolImageRefSchema>

export function readToolImageRef(value: unknown): ToolImageRef | undefined {
  const ref = isRecord(value) ? value.__quorvaneImageRef : undefined
  // Return the given object instead of the parsed copy, because lists compare references by identity.
  return ref !== undefined && ToolImageRefSchema.safeParse(ref).success ? (ref as ToolImageRef) : undefined
}

export function findToolOutputImage(call: unknown): ToolImageRef | undefined {
  for (const place of imageResultPaths(call)) {
    const ref = readToolImageRef(valueAtPath(call, place))
    if (ref) return ref
  }
  return undefined
}

// The keys under which tools return images, in the order in which they are checked.
const IMAGE_VALUE_KEYS = 'dataUrl data_url image b64_json base64 png data src content text'.split(' ')
const IMAGE_LIST_KEYS = ['images', 'data', 'content', 'output']

/** Returns all places in a tool call that can contain an image. */
export function imageResultPaths(call: unknown): Place[] {
  if (!isRecord(call)) return []
  const { images, result } = call
  const places: Place[] = Array.isArray(images) ? images.map((_, index) => ['images', index]) : []
  if (typeof result === 'string') places.push(['result'])
  if (!isRecord(result)) return places
  for (const key of IMAGE_VALUE_KEYS) if (Object.hasOwn(result, key)) places.push(['result', key])
  for (const { key, index, entry } of listEntries(result)) {
    places.push(['result', key, index])
    if (!isRecord(entry)) continue
    for (const member of IMAGE_VALUE_KEYS) {
      if (Object.hasOwn(entry, member)) places.push(['result', key, index, member])
    }
  }
  return places
}

/** Returns all texts in a result that can be images. */
export function resultStringValues(result: unknown): { value: string; path: Place }[] {
  if (isText(result)) return [{ value: result, path: [] }]
  if (!isRecord(result)) return []
  return [
    ...textMembers(result, []),
    ...listEntries(result).flatMap(({ key, index, entry }) =>
      isText(entry) ? [{ value: entry, path: [key, index] }] : textMembers(entry, [key, index]),
    ),
  ]
}

function listEntries(result: Value): { key: string; index: number; entry: unknown }[] {
  return IMAGE_LIST_KEYS.flatMap((key) => {
    const list = result[key]
    return Array.isArray(list) ? list.map((entry: unknown, index) => ({ key, index, entry })) : []
  })
}

function textMembers(value: unknown, path: Place): { value: string; path: Place }[] {
  if (!isRecord(value)) return []
  return IMAGE_VALUE_KEYS.flatMap((key) => {
    const member = value[key]
    return isText(member) ? [{ value: member, path: [...path, key] }] : []
  })
}

export interface InlineImageCandidate {
  value: string
  classification: InlineImageClassification
  path: Place
}

export function findInlineImages(call: unknown, stopAtFirst = false): InlineImageCandidate[] {
  if (!isRecord(call)) return []
  const images: unknown[] = Array.isArray(call.images) ? call.images : []
  const texts = [
    ...images.flatMap((value, index) => (isText(value) ? [{ value, path: ['images', index] }] : [])),
    ...resultStringValues(call.result).map(({ value, path }) => ({ value, path: ['result', ...path] })),
  ]
  const found: InlineImageCandidate[] = []
  for (const { value, path } of texts) {
    const classification = classifyInlineImage(value)
    if (classification) found.push({ value, classification, path })
    if (classification && stopAtFirst) break
  }
  return found
}

export function firstInlineImage(call: unknown): Omit<InlineImageCandidate, 'path'> | undefined {
  const [first] = findInlineImages(call, true)
  return first && { value: first.value, classification: first.classification }
}

/**
 * Whether the tool call returned an image as text. If the host serves the image separately, the call only
 * contains a reference, which `findToolOutputImage` returns.
 */
export function toolOutputHasImage(call: unknown, userAttachments?: ReadonlySet<string>): boolean {
  if (isRecord(call) && call.status === 'error') return false
  return !isAttachmentOnlyToolOutput(call, userAttachments) && firstInlineImage(call) !== undefined
}

export interface InlineImageClassification {
  kind: 'dataUrl' | 'rawSvg' | 'base64'
  mime: string
}

/**
 * Returns in which form the text contains an image, or undefined if it isn't one. Only looks at the
 * beginning, because the text can be of any kind and length.
 */
export function classifyInlineImage(text: string): InlineImageClassification | undefined {
  const start = text.slice(0, 16).trimStart()
  if (/^data:image\//i.test(start)) {
    const comma = text.indexOf(',')
    const hasContent = comma >= 0 && /\S/.test(text.slice(comma + 1))
    return hasContent ? { kind: 'dataUrl', mime: dataUrlImageMime(text) } : undefined
  }
  const svg = svgMimeOf(start)
  if (svg) return { kind: 'rawSvg', mime: svg }
  const found = IMAGE_BASE64_SIGNATURES.find(({ signature }) => text.startsWith(signature))
  return found && { kind: 'base64', mime: found.mimeType }
}

/**
 * Returns a normalized data URL for the image in the text. Its type is determined from the bytes, not from
 * what the text declares.
 */
export function toImageDataUrl(
  text: string,
  fallbackMime?: string,
): { dataUrl: string; mime: string } | undefined {
  const given = parseDataUrl(text)
  if (given && !given.isBase64) {
    const mime = svgMimeOf(given.body) ?? given.label ?? fallbackMime
    return mime?.startsWith('image/') ? { dataUrl: text.trim(), mime } : undefined
  }
  const decoded = decodeBase64Bytes(given?.body ?? text)
  if (!decoded) return undefined
  const mime = sniffImageMime(decoded.bytes) ?? fallbackMime
  if (!mime?.startsWith('image/')) return undefined
  const head = `data:${mime};base64`
  // Most data URLs are normalized already. Return these unchanged, since a copy would be as long as the
  // image.
  if (given?.head === head && given.body === decoded.text) return { dataUrl: text.trim(), mime }
  return { dataUrl: `${head},${decoded.text}`, mime }
}

function dataUrlImageMime(text: string): string {
  const label = parseDataUrl(text)?.label
  return label?.startsWith('image/') ? label : 'image/png'
}

const READ_TOOL_NAMES = new Set(
  (
    'read readfile view viewfile viewimage imageview readimage openimage notebookread ' +
    'mcpquorvanereadprojectfile'
  ).split(' '),
)
const IMAGE_PRODUCING_WORDS = /generate|screenshot|capture|render|create|edit|crop|resize|convert|draw|paint/
/** Matches the start of "Viewing image: /tmp/shot.png". */
const READ_VERB_PREFIX = /^(?:viewing|reading|view|read)(?:\s+image|\s+file)?(?:\s*:\s*|\s+)/i
const READ_IMAGE_RESULT_PATTERN = /^Read image file `([^`]+)`/

export function isReadImageToolCall(call: unknown): boolean {
  if (!isRecord(call)) return false
  const name = trimmedText(call.name)
  const compactName = name.toLowerCase().replaceAll(/[^a-z0-9]/g, '')
  if (IMAGE_PRODUCING_WORDS.test(compactName)) return false
  return (
    trimmedText(call.kind).toLowerCase() === 'read' ||
    READ_TOOL_NAMES.has(compactName) ||
    READ_VERB_PREFIX.test(name) ||
    READ_VERB_PREFIX.test(trimmedText(call.title))
  )
}

const PATH_ARG_KEYS =
  'path file_path filePath image_path imagePath absolute_path absolutePath filename file'.split(' ')
const URI_ARG_KEYS = ['source', 'target', 'uri']
const PATH_LIST_ARG_KEYS = ['paths', 'files']

/**
 * Returns the files that a tool call names. Only searches its title and result if its arguments and locations
 * name none.
 */
export function toolCallImagePaths(call: unknown): string[] {
  if (!isRecord(call)) return []
  const args = isRecord(call.args) ? call.args : {}
  const locations: unknown[] = Array.isArray(call.locations) ? call.locations : []
  const named = distinctTexts([
    ...PATH_ARG_KEYS.map((key) => args[key]),
    ...URI_ARG_KEYS.map((key) => args[key]).filter((value) => looksLikePathText(trimmedText(value))),
    ...PATH_LIST_ARG_KEYS.flatMap((key) => (Array.isArray(args[key]) ? (args[key] as unknown[]) : [])),
    ...locations.map((location) => (isRecord(location) ? location.path : undefined)),
    call.path,
  ])
  if (named.length > 0) return named
  const title = trimmedText(call.title).replace(READ_VERB_PREFIX, '').trim()
  const [, resultPath] = READ_IMAGE_RESULT_PATTERN.exec(isText(call.result) ? call.result : '') ?? []
  return distinctTexts([looksLikePathText(title) ? title : undefined, resultPath])
}

/** Matches any file in the attachments folder of the app's data folder, for all release channels. */
const ATTACHMENT_DIR_PATTERN = /(?:^|\/)\.quorvane(?:[-.][a-z0-9._-]+)?\/attachments\/[^/]/i

/**
 * Whether the call only read files that the user had attached. The timeline already shows these.
 * `userAttachments` has the normalized paths of the attached images, because these can also be outside the
 * app's attachments folder.
 */
export function isAttachmentOnlyToolOutput(call: unknown, userAttachments?: ReadonlySet<string>): boolean {
  if (!isReadImageToolCall(call)) return false
  const keys = toolCallImagePaths(call).map(normalizeAttachmentPathKey)
  if (!keys.every((key) => key !== undefined)) return false
  const absolute = keys.filter((key) => /^(?:~?\/|[a-z]:\/)/i.test(key))
  const telling = absolute.length > 0 ? absolute : keys
  return (
    telling.length > 0 &&
    telling.every((key) => ATTACHMENT_DIR_PATTERN.test(key) || (userAttachments?.has(key) ?? false))
  )
}

const LOCAL_URL = /^quorvane-local:\/\/local(?=\/)/i
const OTHER_URL = /^[a-z][a-z0-9+.-]*:\/\//i

/** Returns the same key for all spellings of a file's path. Undefined for a URL that isn't local. */
export function normalizeAttachmentPathKey(text: string): string | undefined {
  const path = pathOfLocalText(text.trim())
  if (!path) return undefined
  const key = path
    .replaceAll('\\', '/')
    .replace(/^\/\/\?\/(?:UNC\/)?/, (prefix) => (prefix.endsWith('UNC/') ? '//' : ''))
    // Removes the share through which Windows accesses a WSL distribution, because an agent inside WSL names
    // the file without it.
    .replace(/^\/\/(?:wsl\.localhost|wsl\$)\/[^/]+/i, '')
    .replaceAll(/\/+/g, '/')
    .replace(/(.)\/$/, '$1')
  return (/^[a-z]:\//i.test(key) ? key.toLowerCase() : key) || undefined
}

function pathOfLocalText(text: string): string | undefined {
  if (LOCAL_URL.test(text)) return decodeUriComponentSafely(text.replace(LOCAL_URL, ''))
  if (/^file:\/\//i.test(text)) {
    const path = text.slice('file://'.length).replace(/^localhost(?=\/)/i, '')
    return decodeUriComponentSafely(path).replace(/^\/(?=[a-z]:[\\/])/i, '')
  }
  return OTHER_URL.test(text) ? undefined : text
}

function looksLikePathText(text: string): boolean {
  return /^(?:file|quorvane-local):\/\//i.test(text) || (!OTHER_URL.test(text) && /[\\/]/.test(text))
}

function decodeUriComponentSafely(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // The text can't be decoded because it wasn't encoded: it is the name of a file that contains a percent
    // sign.
    return text
  }
}

function distinctTexts(values: readonly unknown[]): string[] {
  return [...new Set(values.map(trimmedText).filter(Boolean))]
}

function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
