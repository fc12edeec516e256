import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { stripDriveLetterSlash } from '../../frame/util/paths.ts'
import { isImageFile, pathBaseName } from '../../runtime/values/fileTypes.ts'
import { isVideoSource } from '../conversation/projection/videos.ts'

export type MessageLinks = {
  /** The addresses that a text in Markdown links to, in order. */
  listAddresses: (markdown: string) => string[]
  /** Rewrites what an agent writes in its own way; none for most agents. */
  formatterFor: (agentKind: string) => ((markdown: string) => string) | undefined
  /** Reads the links that we make of paths. None for any other address. */
  parseLocalLink: (address: string) => PathReference | 'unreadable' | undefined
  /** Reads "src/a.ts:12" and the like. */
  parseProjectPath: (text: string) => PathReference | undefined
}
export type PathReference =
  | { kind: 'file'; path: string; line?: number; endLine?: number }
  | { kind: 'folder'; path: string }

/** A file that a thread made or pointed at. */
export type ThreadFileOutput = {
  /** A local path, or the address of a file on the web. */
  target: string
  name: string
  external: boolean
  /** Documents are files; sources, and documents cited at a line, are artifacts. */
  category: 'file' | 'artifact'
}

const documents = 'pdf|docx?|xlsx?|pptx?|csv|tsv|zip|gz|tar|7z|rar|mp3|wav|ogg|m4a|flac|epub|rtf'
const documentPath = new RegExp(`\\.(?:${documents})$`, 'i')
const webFilePath = new RegExp(`\\.(?:${documents}|json|txt|md|html?)$`, 'i')
/** Drive letters look like schemes, and file addresses are paths. */
const foreignScheme = /^(?!file:\/\/)(?![a-z]:[/\\])[a-z][a-z0-9+.-]*:/i
const pathWithExtension = /\.[a-z0-9]{1,12}$/i

/** The file that a link of a message leads to. None for pages, folders, pictures and videos. */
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

/** None for text that can't be decoded. A file on a share keeps the name of its host. */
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
