import { pathBasename } from '../../../frame/util/paths.ts'
import type { ImageReadiness } from '../../../runtime/images/imageReadiness.ts'
import { isImageFile, mimeTypeForPath } from '../../../runtime/values/fileTypes.ts'
import { localFileUrl } from '../../../runtime/values/fileUrls.ts'
import { isClientDraftAssetPath } from '../../../state/drafts/clientDraftDatabase.ts'
import { assistantItemText } from '../../../state/conversation/projection/assistantText.ts'
import {
  imageAttachmentToDisplayImage,
  type DisplayImage,
} from '../../../state/conversation/projection/displayImages.ts'
import { imageFileInfo } from '../../../state/conversation/projection/imageFileNames.ts'
import { itemPayloadOfType } from '../../../state/conversation/projection/itemPayload.ts'
import { isVideoSource, toolItemVideos } from '../../../state/conversation/projection/videos.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import type { ItemImageContext } from '../../ItemMarkdownContext.ts'
import { itemImages } from '../../rows/tools/itemImages.ts'
import { createImageResource } from '../imageResource.ts'
import { mediaKeyOf, type LightboxItem } from '../lightbox/lightboxStore.ts'
import {
  isLocalContentUrl,
  isWebUrl,
  pathOfMediaTarget,
  resolveLocalImageUrl,
  type MediaRoots,
} from '../localMediaUrls.ts'
import { scanMarkdownLinks, type MarkdownLink } from './scanMarkdownLinks.ts'
import { toVideoReference, videoReferenceFromLink, type VideoReference } from './videoReferences.ts'

/**
 * A thread's images and videos, newest first and without duplicates. An image that a host has to send has a
 * `resource` instead of an address.
 */
export type ThreadMedia = { images: readonly LightboxItem[]; videos: readonly VideoReference[] }

/** Pass the same object while nothing in it changes, because the results for each item are cached by it. */
export type MediaOptions = ItemImageContext & MediaRoots & { format?: (markdown: string) => string }

const TOOLS_WITH_IMAGES = new Set(['image_view', 'tool_call', 'mcp_tool_call', 'dynamic_tool_call'])

/**
 * Matches Markdown that may contain images or videos. Only such texts are parsed, because parsing is slow
 * when a thread opens, and most answers only link to code.
 */
const MEDIA_MARK = /!\[|<(?:img|video|source)|\.(?:mp4|webm|mov|ogv|mkv)/i

const found = new WeakMap<RuntimeItem, ThreadMedia & { options: MediaOptions; attachedCount: number }>()

export function collectThreadMedia(
  items: readonly RuntimeItem[],
  options: MediaOptions,
  attached: ReadonlySet<string>,
): ThreadMedia {
  const images = new Map<string, LightboxItem>()
  const videos = new Map<string, VideoReference>()
  for (const item of items.toReversed()) {
    if (item.parentItemId) continue
    let media = found.get(item)
    if (media?.options !== options || media.attachedCount !== attached.size) {
      found.set(
        item,
        (media = { ...mediaOfItem(item, options, attached), options, attachedCount: attached.size }),
      )
    }
    for (const image of media.images) if (!images.has(mediaKeyOf(image))) images.set(mediaKeyOf(image), image)
    for (const video of media.videos) if (!videos.has(video.target)) videos.set(video.target, video)
  }
  return { images: [...images.values()], videos: [...videos.values()] }
}

function mediaOfItem(item: RuntimeItem, options: MediaOptions, attached: ReadonlySet<string>): ThreadMedia {
  const isAnswer = item.type === 'assistant_message'
  const parts =
    (itemPayloadOfType(item, 'user_message') ?? itemPayloadOfType(item, 'assistant_message'))?.content ?? []
  const text = isAnswer && item.state === 'completed' ? assistantItemText(item) : ''
  const markdown = options.format?.(text) ?? text
  const links = MEDIA_MARK.test(markdown) ? scanMarkdownLinks(markdown) : []
  const shown = isAnswer
    ? messageImages(item, options)
    : TOOLS_WITH_IMAGES.has(item.type)
      ? itemImages(item, options, attached)
      : []

  const attachments = parts.flatMap((part) => {
    if ((part.kind !== 'image' && part.kind !== 'file') || part.source !== 'attachment' || !part.path)
      return []
    if (
      isAnswer ||
      isClientDraftAssetPath(part.path) ||
      (part.kind === 'file' && !isImageFile(part.path, part.mimeType))
    )
      return []
    const name = part.name || pathBasename(part.path)
    return {
      ...hostImage(localFileUrl(part.path), options),
      alt: name,
      fileName: name,
      mime: part.mimeType ?? mimeTypeForPath(part.path),
    }
  })
  const images = [
    ...links.flatMap((link) => linkedImage(link, options) ?? []),
    ...shown.map((image) => displayImageAsLightboxItem(image, options.remoteImageReadiness)),
    ...attachments,
  ]
  const files = parts.flatMap((part) =>
    part.kind === 'file' ? { src: part.path, name: part.name, mimeType: part.mimeType } : [],
  )
  const videos = [
    ...links.map((link) => videoReferenceFromLink(link, options)),
    ...[...files, ...toolItemVideos(item)].map((video) => toVideoReference(video, options)),
  ]
  return {
    images: images.filter(mediaKeyOf).toReversed(),
    videos: videos.filter((video) => video !== undefined).toReversed(),
  }
}

/** Returns the images that an agent's message contains in addition to its text. */
export function messageImages(
  item: RuntimeItem,
  { remoteImageReadiness: readiness, remoteImageRefUrl }: ItemImageContext,
): DisplayImage[] {
  const resolve = readiness ? () => '' : remoteImageRefUrl
  return (itemPayloadOfType(item, 'assistant_message')?.content ?? []).flatMap(
    (part) =>
      (part.kind === 'image' &&
        imageAttachmentToDisplayImage(part, resolve, { pendingAsPlaceholder: readiness !== undefined })) ||
      [],
  )
}

export function displayImageAsLightboxItem(
  image: DisplayImage,
  readiness: ImageReadiness | undefined,
): LightboxItem {
  const { src, alt, mime, fileName, width, height, preview, remoteRef } = image
  const resource = readiness && remoteRef && createImageResource(readiness, remoteRef)
  // The address of a loaded image becomes invalid when the cache drops the image. Only `resource` always has
  // the current address.
  return { src: resource ? '' : src, resource, alt, mime, fileName, width, height, stripPreviewSrc: preview }
}

function linkedImage({ kind, href, label }: MarkdownLink, options: MediaOptions): LightboxItem | undefined {
  if ((kind !== 'image' && kind !== 'img') || isVideoSource(href)) return undefined
  const url = resolveLocalImageUrl(pathOfMediaTarget(href), options) ?? href
  const address = isLocalContentUrl(url) ? hostImage(url, options) : isWebUrl(url) && { src: url }
  const alt = label || pathBasename(href)
  const { mime, fileName } = imageFileInfo(href, alt)
  return address ? { ...address, alt, mime, fileName } : undefined
}

/** Returns the image file for a `quorvane-local:` address. */
export function hostImage(
  url: string,
  { markdownLocalImageReadiness: host, remoteLocalImageUrl }: ItemImageContext,
): LightboxItem {
  const path = host?.pathForUrl(url)
  return host && path
    ? { src: '', resource: createImageResource(host.readiness, path) }
    : { src: remoteLocalImageUrl?.(url) ?? url }
}
