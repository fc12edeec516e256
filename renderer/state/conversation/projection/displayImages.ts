import { valueAtPath } from '../../../contracts/helpers/valueAtPath.ts'
import type { RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { t } from '../../../frame/text/t.ts'
import {
  classifyInlineImage,
  imageResultPaths,
  isAttachmentOnlyToolOutput,
  readToolImageRef,
  toImageDataUrl,
  type ToolImageRef,
} from '../../../contracts/images/refs.ts'
import { argumentsOf, trimmedText } from '../items/payload.ts'
import { generatedImageFileName, imageExtension } from './imageFileNames.ts'
import { imageDimensionsOf } from '../../../contracts/images/dimensions/imageDimensionsOf.ts'
import { validDimensions } from '../../../contracts/images/dimensions/dimensions.ts'

export type DisplayImage = {
  /** Empty while a remote image is loading. */
  src: string
  mime: string
  extension: string
  fileName: string
  alt: string
  width?: number
  height?: number
  /** A small placeholder for a remote image. */
  preview?: string
  remoteRef?: ToolImageRef
  pending?: boolean
}

/** Returns the URL of a remote image, or an empty string until it is loaded. */
export type ImageRefResolver = (ref: ToolImageRef) => string

export type DisplayImageOptions = {
  userAttachmentPaths?: ReadonlySet<string>
  /** Shows a placeholder for an image that is still loading, instead of leaving it out. */
  pendingAsPlaceholder?: boolean
}

/** Returns the images in the result of a tool call, in order. Leaves out those that can't be shown. */
export function toolItemDisplayImages(
  payload: RuntimePayload,
  resolveRef?: ImageRefResolver,
  options: DisplayImageOptions = {},
): (DisplayImage | null)[] {
  if (payload.status === 'error' || isAttachmentOnlyToolOutput(payload, options.userAttachmentPaths))
    return []
  return imageResultPaths(payload).flatMap((path) => {
    const value = valueAtPath(payload, path)
    const ref = readToolImageRef(value)
    if (ref) return remoteRefToDisplayImage(ref, payload, resolveRef, options) ?? []
    return typeof value === 'string' ? (inlineImage(value, imageCaptionOf(payload)) ?? []) : []
  })
}

export function remoteRefToDisplayImage(
  ref: ToolImageRef,
  payload: RuntimePayload,
  resolveRef?: ImageRefResolver,
  options: DisplayImageOptions = {},
): DisplayImage | undefined {
  return remoteImage(ref, imageCaptionOf(payload), resolveRef, options)
}

export function imageAttachmentToDisplayImage(
  attachment: { dataUrl?: unknown; name?: unknown },
  resolveRef?: ImageRefResolver,
  options: DisplayImageOptions = {},
): DisplayImage | undefined {
  const caption = trimmedText(attachment.name)
  const ref = readToolImageRef(attachment.dataUrl)
  if (ref) return remoteImage(ref, caption, resolveRef, options)
  return typeof attachment.dataUrl === 'string'
    ? (inlineImage(attachment.dataUrl, caption) ?? undefined)
    : undefined
}

/** Returns the description from which an image was generated. */
export function imageCaptionOf(payload: RuntimePayload): string | undefined {
  const args = argumentsOf(payload)
  return (
    [args.prompt, args.text, args.description, args.caption, args.query].map(trimmedText).find(Boolean) ??
    trimmedText(payload.title)
  )
}

/** Returns undefined for text that isn't an image, and null for an image that can't be read. */
function inlineImage(text: string, caption: string | undefined): DisplayImage | null | undefined {
  const classification = classifyInlineImage(text)
  if (!classification) return undefined
  const source = imageSource(text, classification)
  if (!source) return null
  const size = imageDimensionsOf(text, classification)
  return { ...imageNames(source.mime, caption), src: source.dataUrl, ...size }
}

function imageSource(
  text: string,
  { kind, mime }: { kind: string; mime: string },
): { dataUrl: string; mime: string } | undefined {
  if (kind === 'rawSvg') return { dataUrl: `data:${mime},${encodeURIComponent(text)}`, mime }
  return toImageDataUrl(text, mime) ?? undefined
}

function remoteImage(
  ref: ToolImageRef,
  caption: string | undefined,
  resolveRef: ImageRefResolver | undefined,
  { pendingAsPlaceholder = false }: DisplayImageOptions,
): DisplayImage | undefined {
  // The full image can't be loaded without `resolveRef`, so show its preview.
  const src = resolveRef ? resolveRef(ref) : (ref.preview ?? '')
  if (src === '' && !(resolveRef && pendingAsPlaceholder)) return undefined
  const { width, height } = ref as { width?: unknown; height?: unknown }
  return {
    ...imageNames(ref.mime, caption),
    src,
    ...(typeof width === 'number' && typeof height === 'number' && validDimensions(width, height)),
    ...(ref.preview && { preview: ref.preview }),
    remoteRef: ref,
    ...(src === '' && { pending: true }),
  }
}

function imageNames(
  mime: string,
  caption: string | undefined,
): Pick<DisplayImage, 'mime' | 'extension' | 'fileName' | 'alt'> {
  const extension = imageExtension(mime)
  return {
    mime,
    extension,
    fileName: generatedImageFileName(caption ?? '', extension),
    alt: caption ?? t('Image'),
  }
}
