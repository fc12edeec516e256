/*
 * Turns videos from tools and links found in Markdown into one shape, or into undefined if the
 * source isn't a video that can be referred to. A link is first reduced to a source, a name and a
 * MIME type, and then takes the same path as a tool's video. There, web addresses are kept as they
 * are, while local sources are resolved to a file path.
 */
import {
  hasControlCharacter,
  isLocalPathHref,
  LOCAL_FILE_LINK_BASE,
  LOCAL_FOLDER_LINK_BASE,
  parseLocalLinkUrl,
} from '../../../agents/transcript/localLinks.ts'
import { parseUrl } from '../../../contracts/helpers/parseUrl.ts'
import { pathBasename, stripDriveLetterSlash } from '../../../frame/util/paths.ts'
import { localFileUrl } from '../../../runtime/values/fileUrls.ts'
import { fileUrlToPath } from '../../../state/conversation/projection/fileUrlToPath.ts'
import {
  isPlayableVideoUrl,
  isVideoSource,
  type ToolVideo,
} from '../../../state/conversation/projection/videos.ts'
import {
  isWebUrl,
  pathOfMediaTarget,
  percentDecoded,
  resolveLocalImageUrl,
  type MediaRoots,
} from '../localMediaUrls.ts'
import type { MarkdownLink } from './scanMarkdownLinks.ts'

export type VideoReference = {
  /** Identifies the video: its web address, or the file's path. */
  target: string
  name: string
  src: string
  external: boolean
  filePath?: string
  mimeType?: string
}

export function toVideoReference(
  { src, name = '', mimeType }: ToolVideo,
  roots: MediaRoots,
): VideoReference | undefined {
  const reference = src.trim()
  if (hasControlCharacter(reference)) return undefined
  if (isWebUrl(reference)) {
    const path = percentDecoded(parseUrl(reference)?.pathname ?? '')
    if (!path || !isVideoSource(path, mimeType)) return undefined
    return {
      target: reference,
      name: name.trim() || pathBasename(path) || reference,
      src: reference,
      external: true,
      mimeType,
    }
  }
  if (!isLocalPathHref(reference)) return undefined
  const resolved = resolveLocalImageUrl(reference, roots) ?? reference
  const filePath = stripDriveLetterSlash(fileUrlToPath(resolved) ?? resolved)
  if (!isVideoSource(filePath, mimeType)) return undefined
  // The resolved address is kept as `src` only if it is playable as it stands. Otherwise, a file
  // address is built from the path.
  return {
    target: filePath,
    name: name.trim() || pathBasename(filePath),
    src: isPlayableVideoUrl(resolved, mimeType) ? resolved : localFileUrl(filePath),
    external: false,
    filePath,
    mimeType,
  }
}

/** A video tag always refers to a video. A link only does if its extension says so. */
export function videoReferenceFromLink(
  { kind, href, label }: MarkdownLink,
  roots: MediaRoots,
): VideoReference | undefined {
  const local = parseLocalLinkUrl(href)
  // A link that starts with a local base but can't be parsed still counts as local. The next check
  // then drops it, instead of its address being taken for a path.
  const isLocalLink =
    local ?? [LOCAL_FILE_LINK_BASE, LOCAL_FOLDER_LINK_BASE].some((base) => href.startsWith(base))
  if (isLocalLink && local?.kind !== 'file') return undefined
  return toVideoReference(
    {
      src: local?.path ?? pathOfMediaTarget(href),
      name: label,
      mimeType: kind === 'video' ? 'video/*' : undefined,
    },
    roots,
  )
}
