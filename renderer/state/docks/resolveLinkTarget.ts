import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { stripDriveLetterSlash } from '../../frame/util/paths.ts'
import { isImageFile, pathBaseName } from '../../runtime/values/fileTypes.ts'
import { isVideoSource } from '../conversation/projection/videos.ts'

export type MessageLinks = {
  /** Lists the addresses that a Markdown text links to, in order. */
  listAddresses: (markdown: string) => string[]
  /** Returns a function that converts an agent's own notation to Markdown. Undefined for most agents. */
  formatterFor: (agentKind: string) => ((markdown: string) => string) | undefined
  /** Parses the links that this client makes from paths. Undefined for any other address. */
  parseLocalLink: (address: string) => PathReference | 'unreadable' | undefined
  /** Parses references such as "src/a.ts:12". */
  parseProjectPath: (text: string) => PathReference | undefined
}
export type PathReference =
  | { kind: 'file'; path: string; line?: number; endLine?: number }
  | { kind: 'folder'; path: string }

/** A file that a message of the thread attaches or links to. */
export type ThreadFileOutput = {
  /** A local path, or the URL of a file on the web. */
  target: string
  name: string
  external: boolean
  /**
   * `file` for attachments, files on the web, and links to local documents. `artifact` for links to other
   * local files, or to a line of a document.
   */
  category: 'file' | 'artifact'
}

const documents = 'pdf|docx?|xlsx?|pptx?|csv|tsv|zip|gz|tar|7z|rar|mp3|wav|ogg|m4a|flac|epub|rtf'
const documentPath = new RegExp(`\\.(?:${documents})$`, 'i')
const webFilePath = new RegExp(`\\.(?:${documents}|json|txt|md|html?)$`, 'i')
/**
 * Matches the scheme of a URL. Excludes drive letters, which look like schemes, and `file://` URLs, which are
 * treated as paths.
 */
const foreignScheme = /^(?!file:\/\/)(?![a-z]:[/\\])[a-z][a-z0-9+.-]*:/i
const pathWithExtension = /\.[a-z0-9]{1,12}$/i

/**
 * Returns the file that a link in a message leads to. Null for most web pages, and for folders, pictures and
 * videos.
 */
export function resolveLinkTarget(
  address: string,
  links: Pick<MessageLinks, 'parseLocalLink' | 'parseProjectPath'>,
): ThreadFileOutput | null {
  const local = links.parseLocalLink(address)
  if (local === 'unreadable' || local?.kind === 'folder') return null
  if (!local && /^https?:/i.test(address)) return webFile(address)
  if (!local && foreignScheme.test(address)) return null

  const candidate = local ? pathOf(local.path) : pathOf(address, decodeURIComponent)
  if (!candidate) return null
  const reference = local ?? links.parseProjectPath(candidate)
  const isFile = reference?.kind === 'file'
  const path = isFile ? reference.path : pathWithExtension.test(candidate) ? candidate : null
  if (!path || isImageFile(path) || isVideoSource(path)) return null
  const isCitation = isFile && reference.line !== undefined
  return localFile(path, !isCitation && documentPath.test(path) ? 'file' : 'artifact')
}

export function localFile(
  path: string,
  category: ThreadFileOutput['category'],
  name = pathBaseName(path),
): ThreadFileOutput {
  return { target: stripDriveLetterSlash(path), name, external: false, category }
}

function webFile(address: string): ThreadFileOutput | null {
  const path = pathOf(parseUrl(address)?.pathname ?? '', decodeURIComponent)
  if (!path || !webFilePath.test(path)) return null
  return { target: address, name: pathBaseName(path), external: true, category: 'file' }
}

/**
 * Returns the path in an address. Null if the address can't be decoded. The path of a file on a network share
 * includes the share's host.
 */
function pathOf(text: string, decode = (path: string) => path): string | null {
  try {
    if (!/^file:\/\//i.test(text)) return decode(text)
    const { host, pathname } = new URL(text)
    const path = decodeURIComponent(pathname)
    return host ? `//${host}${path}` : stripDriveLetterSlash(path)
  } catch {
    return null
  }
}
