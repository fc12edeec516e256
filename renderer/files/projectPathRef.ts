export type ProjectPathRef =
  | { kind: 'file'; path: string; line?: number; endLine?: number }
  | { kind: 'folder'; path: string }

const NAME = '[A-Za-z0-9_@.-]'
const SEGMENTS = String.raw`(?:[A-Za-z0-9_@.]${NAME}*|…+)(?:[/\\](?:${NAME}+|…+))+`
const FILE_NAME = String.raw`[A-Za-z0-9_@-]${NAME}*\.[A-Za-z][A-Za-z0-9-]*`

/**
 * Finds what may be a path in running text: group 1 is the path, group 2 its line. An abbreviated path is taken whole,
 * to be refused whole, and the tail of a longer token such as a web address is never taken.
 */
export const PROJECT_PATH_REF_PATTERN = String.raw`(?<![A-Za-z0-9_:/@.\\…-])(/?(?:${SEGMENTS}|${FILE_NAME}))(?::(\d+)(?:-\d+)?)?`

const KNOWN_EXTENSION =
  /\.(?:tsx?|jsx?|[mc]js|json|mdx?|s?css|rs|go|py|toml|ya?ml|vue|svelte|html?|txt|pdf|pptx?|docx?|xlsx?|[ct]sv|png|jpe?g|gif|webp|svg)$/i

/** Agents write lines as `:12`, `:12-20`, `:12:5` with a column, and `#L12-L20`. */
const LINES = /^(.+?)(?::|#L)(\d+)(?:[:C]\d+)?(?:-L?(\d+)(?:[:C]\d+)?)?$/

/** Strict, since prose must not become links. `rootNames` are the entries at the project's root, when known. */
export function parseProjectPathRef(
  candidate: string,
  rootNames?: ReadonlySet<string>,
): ProjectPathRef | undefined {
  const text = candidate.trim()
  if (text.length < 2 || /\s|^https?:\/\//i.test(text)) return undefined
  const [, path = text, lineText, endLineText] = LINES.exec(text) ?? []
  const segments = path.split(/[/\\]/).filter(Boolean)
  if (segments.some((segment) => /^(?:\.{3,}|…+)$/.test(segment))) return undefined

  const hasSeparator = /[/\\]/.test(path)
  const hasKnownExtension = KNOWN_EXTENSION.test(path)
  const isForeign = rootNames !== undefined && !rootNames.has(segments[0] ?? '')
  if (hasSeparator ? isForeign && !path.startsWith('/') : !hasKnownExtension) return undefined

  const [line, endLine] = [Number(lineText), Number(endLineText)]
  if (Number.isFinite(line) && line > 0)
    return { kind: 'file', path, line, ...(endLine > line && { endLine }) }
  const folder = path.replace(/[/\\]+$/, '')
  if (folder !== path) return folder ? { kind: 'folder', path: folder } : undefined
  if (hasKnownExtension || /^\.+[^.]/.test(segments.at(-1) ?? '')) return { kind: 'file', path }
  return isForeign ? undefined : { kind: 'folder', path }
}

/** Without the root's names, "and/or" can't be told from a folder. */
export function matchProjectPathRef(
  candidate: string,
  rootNames?: ReadonlySet<string>,
): ProjectPathRef | undefined {
  const reference = parseProjectPathRef(candidate, rootNames)
  return reference?.kind === 'folder' && !rootNames ? undefined : reference
}
