export type ProjectPathRef =
  | { kind: 'file'; path: string; line?: number; endLine?: number }
  | { kind: 'folder'; path: string }

/**
 * Letters of scripts with spaces between words. In other scripts, a path can't be told from the sentence
 * around it.
 */
const LETTER = String.raw`\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{M}0-9_@`
const NAME = String.raw`[${LETTER}.+[\]-]`
const SEGMENTS = String.raw`(?:[${LETTER}.~[]${NAME}*|…+)(?:[/\\](?:${NAME}+|…+))+`
const FILE_NAME = String.raw`[${LETTER}-]${NAME}*\.[A-Za-z][A-Za-z0-9]*`

/**
 * Matches the line number after a path, as agents and compilers write it: `:12`, `:12-20`, `:12:5` with a
 * column, `#L12-L20`, or `(12,5)` after a file's extension. The extension is checked by a lookbehind at the
 * bracket, because checking it at each letter would take seconds for a long word.
 */
const LINE_SUFFIX = String.raw`(?:(?::|#L)(\d+)(?:[:C]\d+)?(?:-L?(\d+)(?:[:C]\d+)?)?|\((?<=\.\w+\()(\d+)(?:,\d+)*\))`

/**
 * Finds possible paths in a text: group 1 is the path, group 2 its line. A path that is abbreviated with "…"
 * matches as a whole, so that no part of it is mistaken for a path. Never matches the end of a longer token,
 * such as a web address.
 */
export const PROJECT_PATH_REF_PATTERN = patternOf(`/?(?:${SEGMENTS}|${FILE_NAME})`)

/**
 * Returns `PROJECT_PATH_REF_PATTERN` for a conversation about `folder`. Characters in that folder's own path,
 * such as spaces, don't end a path below it.
 */
export function pathRefsIn(folder: string | undefined): RegExp {
  const names = folder?.replace(/[/\\]+$/, '').split(/[/\\]/) ?? []
  const root = names.map((name) => name.replace(/[$()*+.?[\]^{|}]/g, String.raw`\$&`)).join(String.raw`[/\\]`)
  const below = root && String.raw`${root}(?:[/\\](?:${NAME}+|…+))+|`
  return new RegExp(
    below ? patternOf(`${below}/?(?:${SEGMENTS}|${FILE_NAME})`) : PROJECT_PATH_REF_PATTERN,
    'gu',
  )
}

function patternOf(path: string): string {
  return String.raw`(?<![${LETTER}:/.\\…~$*<-])(${path})(?:${LINE_SUFFIX})?`
}

const KNOWN_EXTENSION =
  /\.(?:tsx?|jsx?|[mc]js|json|mdx?|s?css|rs|go|py|toml|ya?ml|vue|svelte|html?|txt|pdf|pptx?|docx?|xlsx?|[ct]sv|png|jpe?g|gif|webp|svg)$/i

const LINES = new RegExp(`^(.+?)${LINE_SUFFIX}$`)

/**
 * Returns the line numbers as they are written after a path, with their columns. Columns aren't used to open
 * a file, but they are shown and copied.
 */
export const linesOfPath = (text: string): string | undefined =>
  /(?::|#L|\()(\d[\d:,LC-]*)\)?$/.exec(text)?.[1]?.replace(/[C,]/g, ':').replaceAll('L', '')

/** Interpreters write a line in words: `File "a.py", line 12`, `a.sh: line 12`, `a.php on line 12`. */
export const LINE_IN_WORDS = String.raw`["']?[,:]?(?: on)? line (\d+)`

/**
 * Accepts any text that may be a path, so that a host can check it. `parseProjectPathRef` only accepts likely
 * ones.
 */
export function readPathCandidate(text: string): Extract<ProjectPathRef, { kind: 'file' }> | undefined {
  const { path, ...lines } = splitPathAndLines(text)
  const isWritable =
    path.length < 500 && !/[<>"|*?`$;{}\n]|:\/\/|^[-#]|^\s|\s$|^[./\\~…]*$|…|\.{3}/.test(path)
  const isNamed = /[/\\]|[^.]\.[a-z][a-z\d]*$/i.test(path) && path.split(' ').length < 6
  return isWritable && isNamed ? { kind: 'file', path, ...lines } : undefined
}

export function splitPathAndLines(text: string): { path: string; line?: number; endLine?: number } {
  const [, path = text, lineText, endLineText, lineInBrackets] = LINES.exec(text) ?? []
  const [line, endLine] = [Number(lineText ?? lineInBrackets), Number(endLineText)]
  return line > 0 ? { path, line, ...(endLine > line && { endLine }) } : { path }
}

/**
 * Returns the file or folder to which a text refers. Strict, because prose must not become links. `rootNames`
 * are the names in the project's root folder.
 */
export function parseProjectPathRef(
  candidate: string,
  rootNames?: ReadonlySet<string>,
): ProjectPathRef | undefined {
  const text = candidate.trim()
  if (text.length < 2 || /\s|^https?:\/\//i.test(text)) return undefined
  const { path, ...lines } = splitPathAndLines(text)
  const segments = path.split(/[/\\]/).filter(Boolean)
  if (segments.some((segment) => /^(?:\.{3,}|…+)$/.test(segment))) return undefined

  const hasSeparator = /[/\\]/.test(path)
  const hasKnownExtension = KNOWN_EXTENSION.test(path)
  const isForeign = rootNames !== undefined && !rootNames.has(segments[0] ?? '')
  if (hasSeparator ? isForeign && !path.startsWith('/') : !hasKnownExtension) return undefined

  if (lines.line !== undefined) return { kind: 'file', path, ...lines }
  const folder = path.replace(/[/\\]+$/, '')
  if (folder !== path) return folder ? { kind: 'folder', path: folder } : undefined
  if (hasKnownExtension || /^\.+[^.]/.test(segments.at(-1) ?? '')) return { kind: 'file', path }
  return isForeign ? undefined : { kind: 'folder', path }
}

/**
 * Returns the file or folder that a text names. Only returns a folder if the names in the project's root
 * folder are known, because "and/or" would otherwise look like a folder.
 */
export function matchProjectPathRef(
  candidate: string,
  rootNames?: ReadonlySet<string>,
): ProjectPathRef | undefined {
  const reference = parseProjectPathRef(candidate, rootNames)
  return reference?.kind === 'folder' && !rootNames ? undefined : reference
}
