import { isDownloadableAttachment, localPathFromHref } from '../../agents/transcript/localLinks.ts'
import { isAbsolutePath } from '../../frame/util/paths.ts'
import { isImageFile } from '../../runtime/values/fileTypes.ts'
import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import { fileUrlToPath } from '../../state/conversation/projection/fileUrlToPath.ts'
import { isPlayableVideoUrl, isVideoSource } from '../../state/conversation/projection/videos.ts'
import { rewriteLinkTargets } from '../markdown/text/rewriteLinkTargets.ts'

/** The folders that relative paths may start from: the project or worktree, and the agent's own folders. */
export type MediaRoots = { projectRoot?: string; extraRoots?: readonly string[] }

export const isWebUrl = (text: string): boolean => /^https?:\/\//i.test(text)
export const isLocalContentUrl = (text: string): boolean => text.startsWith('quorvane-local://')

/**
 * If an image is shown again within this time, it keeps its address. Later it gets a new one, so that the
 * page loads the image again in case an agent has overwritten it. Agents don't overwrite a file twice within
 * such a short time.
 */
const FRESH_MS = 250

/** Adds the time to an address. The page caches images by address, but agents may overwrite them. */
export function withCacheBuster(url: string): string {
  if (!isLocalContentUrl(url)) return url
  return `${url}${url.includes('?') ? '&' : '?'}at=${Math.floor(Date.now() / FRESH_MS)}`
}

/** Returns the `quorvane-local:` address of an image or video path. Undefined if it already is an address. */
export function resolveLocalImageUrl(reference: string, roots: MediaRoots = {}): string | undefined {
  const path = reference.trim()
  // Leave `~` as it is, because the host or the desktop shell replaces it when it reads the file.
  if (isAbsolutePath(path) || /^~[/\\]/.test(path)) return localFileUrl(path)
  if (/^(?:data|blob):|:\/\//.test(path) || !(isImageFile(path) || isVideoSource(path))) return undefined
  const joined = joinUnderRoots(path, roots)
  return joined && localFileUrl(joined)
}

export function resolveDownloadableLinkUrl(written: string, roots: MediaRoots): string | undefined {
  const target = written.trim()
  const local = /^quorvane-local:/i.test(target) ? undefined : localPathFromHref(target)
  const path = local && (/^file:/i.test(target) ? local : percentDecoded(local))
  if (!path || !isDownloadableAttachment(path)) return undefined
  const absolute = isAbsolutePath(path) ? path : joinUnderRoots(path, roots)
  return absolute && localFileUrl(absolute)
}

/**
 * Returns the full path of a file below the most likely root folder, without checking whether the file
 * exists.
 */
export function joinUnderRoots(
  path: string,
  { projectRoot = '', extraRoots = [] }: MediaRoots,
): string | undefined {
  const segments = path.split(/[/\\]/).filter((segment) => segment && segment !== '.')
  if (segments.length === 0) return undefined
  const isGenerated = segments.length > 1 && /^(?:images|videos)$/i.test(segments[0]!)
  const root = (isGenerated ? [...extraRoots, projectRoot] : [projectRoot, ...extraRoots])
    .map((candidate) => candidate.trim().replaceAll('\\', '/').replace(/\/+$/, ''))
    .find(Boolean)
  if (!root) return undefined
  const joined = root.split('/')
  for (const segment of segments) {
    if (segment !== '..') joined.push(segment)
    else if (joined.length > 1) joined.pop()
  }
  return joined.join('/')
}

/**
 * Makes the images, videos and downloads in a message load the files that they refer to. Code isn't changed.
 */
export const rewriteMarkdownMediaLinks = (text: string, roots: MediaRoots): string =>
  rewriteLinkTargets(text, ({ target, isImage }) => resolveTarget(target, isImage, roots))

function resolveTarget(target: string, isImage: boolean, roots: MediaRoots): string | undefined {
  if (isImage || isPlayableVideoUrl(target)) return resolveLocalImageUrl(pathOfMediaTarget(target), roots)
  return resolveDownloadableLinkUrl(target, roots)
}

/**
 * Returns the path in a link's target, which is an address: a space in a file's name is written as "%20", and a
 * query may follow, as in `docs/oven.png?raw=true`.
 */
export function pathOfMediaTarget(target: string): string {
  if (/^file:\/\//i.test(target)) return fileUrlToPath(target) ?? target
  if (target.includes('://')) return target
  const file = target.replace(/[?#].*$/s, '')
  const path = !isImageFile(target) && (isImageFile(file) || isVideoSource(file)) ? file : target
  return percentDecoded(path) ?? path
}

export function percentDecoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}
