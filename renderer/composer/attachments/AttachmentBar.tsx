/*
 * Draws a row of attachments as chips or, with `imagesAsPreview`, as large image cards, after an
 * optional leading element. Items receive the props of the whole bar as `bar`, so options and
 * callbacks reach them without being listed again. Chip and card both wrap their content in
 * `Opener`, which handles the press, and show images through `ImageSlot`. There, a URL from local
 * storage, a preview or a host passes through the thumbnail hook to the `img`. An icon takes its
 * place if there is no URL or the image failed to load.
 */
import { ImageIcon } from 'lucide-react'
import { useMemo, useState, type ReactNode } from 'react'
import { FileIcon } from '../../frame/fileIcons/FileIcon.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import { isPdfFile } from '../../runtime/values/fileTypes.ts'
import { getAttachmentPreviewUrl } from '../../state/drafts/attachmentPreviews.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'
import { createImageResource, useImageVariantUrl } from '../../timeline/media/imageResource.ts'
import { useHostImageUrlResolver } from '../../timeline/media/useHostImageUrlResolver.ts'
import { useImageViewportPriority } from '../../timeline/media/useImageViewportPriority.ts'
import { ChipRemoveButton } from './ChipRemoveButton.tsx'
import { useImageThumbnailUrl } from './useImageThumbnailUrl.ts'
import { useKeptImageUrl } from './useKeptImageUrl.ts'

export type AttachmentBarProps = {
  attachments: readonly DraftAttachment[]
  leading?: ReactNode
  /** `inset` adds the padding that the bar needs inside a composer. */
  layout?: 'inset' | 'flush'
  /**
   * Screenshots with a `selector` keep their text, because it says which element was picked and
   * isn't a file name.
   */
  hideImageNames?: boolean
  /** Shows images as large cards instead of chips. */
  imagesAsPreview?: boolean
  imageUrlForPath?: (path: string) => string | null | undefined
  remoteImageReadiness?: ImageReadiness
  onRemove?: (id: string) => void
  onPreviewImage?: (attachment: DraftAttachment) => void
  onPreviewPdf?: (attachment: DraftAttachment) => void
}

type ItemProps = { attachment: DraftAttachment; bar: AttachmentBarProps }

/**
 * Sizes are in CSS pixels. The thumbnail hook multiplies them by the pixel ratio, so 32 asks for
 * 64 pixels on a display with a ratio of 2.
 */
export const ATTACHMENT_THUMBNAIL_CSS_PX = 32
const CARD_CSS_PX = 64

/** The attachments of a prompt, in a composer or in a sent message. */
export function AttachmentBar(bar: AttachmentBarProps) {
  const { attachments, leading, layout = 'inset' } = bar
  // A `leading` element is enough to show the bar. Without it and without attachments, no empty
  // padded box is left behind.
  if (attachments.length === 0 && !leading) return null
  return (
    <div className={`quorvane-attachment-bar ${layout === 'inset' ? 'quorvane-attachment-bar--inset' : ''}`}>
      {leading}
      {attachments.map((attachment) => {
        // An image with a `selector` stays a chip, because a card has no text that could show the
        // selector. Cards also have no remove button and no upload indicator.
        const Item = bar.imagesAsPreview && isPlainImage(attachment) ? ImageCard : AttachmentChip
        return <Item key={attachment.id} attachment={attachment} bar={bar} />
      })}
    </div>
  )
}

function AttachmentChip({ attachment, bar }: ItemProps) {
  const { id, name, path, mimeType, isImage, selector, sourceUrl, uploading } = attachment
  const { onRemove } = bar
  // Stays undefined for files that are neither an image nor a PDF, and if the bar has no matching
  // callback. `Opener` then renders no button.
  const onPreview = isImage ? bar.onPreviewImage : isPdfFile(path, mimeType) ? bar.onPreviewPdf : undefined
  return (
    <div className="quorvane-attachment-chip" aria-busy={uploading}>
      <Opener className="quorvane-attachment-chip__open" attachment={attachment} onPreview={onPreview}>
        {isImage ? (
          <ImageSlot
            attachment={attachment}
            bar={bar}
            className="quorvane-attachment-chip__thumb"
            size={ATTACHMENT_THUMBNAIL_CSS_PX}
          />
        ) : (
          <FileIcon path={name} className="quorvane-attachment-chip__icon" />
        )}
        {!(bar.hideImageNames && isPlainImage(attachment)) && (
          <span
            title={selector ? [selector, sourceUrl].filter(Boolean).join('\n') : name}
            className={`quorvane-attachment-chip__name ${selector ? 'quorvane-attachment-chip__selector' : ''}`}
          >
            {selector ?? name}
          </span>
        )}
      </Opener>
      {uploading && <PixelLoader size="sm" />}
      {onRemove && <ChipRemoveButton label={t('Remove {name}', { name })} onRemove={() => onRemove(id)} />}
    </div>
  )
}

function ImageCard({ attachment, bar }: ItemProps) {
  return (
    <Opener
      className="quorvane-attachment-image-preview"
      data-quorvane-attachment-image-preview="true"
      attachment={attachment}
      onPreview={bar.onPreviewImage}
    >
      <ImageSlot
        attachment={attachment}
        bar={bar}
        className="quorvane-attachment-image-preview__img"
        size={CARD_CSS_PX}
      />
    </Opener>
  )
}

type OpenerProps = {
  attachment: DraftAttachment
  onPreview?: (attachment: DraftAttachment) => void
  className: string
  children: ReactNode
}

/** Renders a button that opens the attachment, or a plain element if `onPreview` isn't set. */
function Opener({ attachment, onPreview, ...props }: OpenerProps) {
  // `props` holds only the class, the children and any data attributes, so both elements look the
  // same and differ only in whether they can be pressed.
  if (!onPreview) return <span {...props} />
  return (
    <button
      {...props}
      type="button"
      aria-label={t('Open {name}', { name: attachment.name })}
      onClick={() => onPreview(attachment)}
    />
  )
}

function ImageSlot({ attachment, bar, className, size }: ItemProps & { className: string; size: number }) {
  const { name, path, previewUrl, source } = attachment
  // Hooks must run on every render, so this one is also called without a `source`. Its result is
  // then ignored in favour of the bar's own resolver.
  const ofSource = useHostImageUrlResolver(source?.remoteServerId)
  const host = source
    ? ofSource
    : { imageUrlForPath: bar.imageUrlForPath, readiness: bar.remoteImageReadiness }
  // An image with a preview URL or a draft path in this browser's storage doesn't depend on a
  // host, so it must not wait for one.
  const readiness = previewUrl || isClientDraftAssetPath(path) ? undefined : host.readiness
  const { viewportRef, priority, readRank } = useImageViewportPriority(readiness !== undefined)
  const keptUrl = useKeptImageUrl(attachment)
  // With a `readiness`, the image comes only through the host resource below, so no direct URL is
  // tried before that resource has one.
  const fallback = readiness ? '' : (keptUrl ?? getAttachmentPreviewUrl(attachment, host.imageUrlForPath))
  // Memoised so that the resource is created again only when the path or the readiness changes,
  // not on each render.
  const onHost = useMemo(
    () => (readiness && path ? createImageResource(readiness, path).preview : undefined),
    [readiness, path],
  )
  // Failures are recorded for this URL, not for the scaled `displaySrc`. A new URL, such as a
  // better variant from the host, therefore gets its own attempt.
  const url = useImageVariantUrl(onHost, priority, readRank) || fallback
  // `onLoad` has to be passed to the `img`, because scaling in the browser starts from the loaded
  // element.
  const { displaySrc, onLoad } = useImageThumbnailUrl(url, size)
  // Browsers can't render every image format (TIFF, for example), so remember which URL failed.
  const [brokenUrl, setBrokenUrl] = useState<string>()

  return (
    <span ref={viewportRef} className="quorvane-attachment-image-slot">
      {url && url !== brokenUrl ? (
        <img
          src={displaySrc}
          alt={name}
          decoding="sync"
          draggable={false}
          className={className}
          onLoad={onLoad}
          onError={() => setBrokenUrl(url)}
        />
      ) : (
        <span
          role="img"
          aria-label={name}
          className={`grid place-items-center bg-default-soft text-muted ${className}`}
        >
          <ImageIcon aria-hidden className="size-3.5" />
        </span>
      )}
    </span>
  )
}

const isPlainImage = ({ isImage, selector }: DraftAttachment) => isImage && !selector
