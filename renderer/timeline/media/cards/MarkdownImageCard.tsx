import { ImageOff, Maximize2 } from 'lucide-react'
import { useMemo, useRef, useState, type PointerEvent, type SyntheticEvent } from 'react'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { openImageInThread } from '../collection/threadMedia.ts'
import { ImageActions } from '../ImageActions.tsx'
import { useImageVariantUrl } from '../imageResource.ts'
import { useImageAddress } from '../foreignImages.ts'
import { withCacheBuster } from '../localMediaUrls.ts'
import type { LightboxItem } from '../lightbox/lightboxStore.ts'
import { useImageViewportPriority } from '../useImageViewportPriority.ts'
import { useReturningImage } from '../useReturningImage.ts'
import {
  chooseImageDimensions,
  MAX_INLINE_HEIGHT,
  readImageDimensions,
  rememberImageDimensions,
  validSize,
  type ImageSize,
} from './imageDimensions.ts'

export type ImageCardOptions = {
  /** A tile fills its cell, and is cropped to it. */
  layout?: 'inline' | 'tile'
  /** The number of further images that this tile stands for, because there is no space to show them. */
  overflowCount?: number
  showActions?: boolean
  onPreviewOpen?: () => void
}

const INTENT_MS = 150
const MISSING = { src: '', size: undefined, hasFailed: true }

/**
 * Shows an image. If a host has to send it first, only a small preview is loaded until the user hovers over
 * the image, focuses it or opens it.
 */
export function MarkdownImageCard({
  image,
  layout = 'inline',
  overflowCount = 0,
  showActions = true,
  onPreviewOpen,
}: ImageCardOptions & { image: LightboxItem }) {
  const { resource, stripPreviewSrc: blurred } = image
  const threadId = useItemMarkdownContext()?.threadId
  const { viewportRef, priority, readRank } = useImageViewportPriority(resource !== undefined)
  const known =
    useImageVariantUrl(resource?.preview, priority, readRank) || resource?.getSnapshot() || image.src
  const { src, hasFailed: isMissing } = useImageAddress(known)
  const address = useMemo(() => withCacheBuster(src), [src])
  const sizeKey = resource?.key ?? image.src
  const [load, setLoad] = useState<{ src: string; size?: ImageSize; hasFailed?: boolean }>()
  const loaded = isMissing ? MISSING : load?.src === src ? load : undefined
  useReturningImage(src, load?.src === src && load.hasFailed === true, () => setLoad(undefined))
  const size = chooseImageDimensions(validSize(image), loaded?.size ?? readImageDimensions(sizeKey))
  const alt = image.alt || t('Image')

  function handleLoad({ currentTarget }: SyntheticEvent<HTMLImageElement>): void {
    const natural = validSize({ width: currentTarget.naturalWidth, height: currentTarget.naturalHeight })
    if (natural) rememberImageDimensions(sizeKey, natural)
    setLoad({ src, size: natural })
  }
  function open(): void {
    onPreviewOpen?.()
    openImageInThread(resource ? { ...image, ...size, previewSrc: src } : image, threadId)
  }
  const intentTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const prefetch = () => resource?.request('prefetch')
  function handlePointerEnter({ pointerType }: PointerEvent): void {
    if (pointerType !== 'touch') intentTimer.current = setTimeout(prefetch, INTENT_MS)
  }

  const isTile = layout === 'tile'
  const box = size &&
    !isTile && {
      width: `min(${size.width}px, ${MAX_INLINE_HEIGHT} * ${size.width / size.height})`,
      aspectRatio: `${size.width} / ${size.height}`,
    }
  const isSized = isTile || size !== undefined
  return (
    <span
      ref={viewportRef}
      data-quorvane-image-card="true"
      className={`quorvane-image-card ${isTile ? 'size-full' : 'w-fit max-w-full'}`}
      style={box || undefined}
      onPointerEnter={handlePointerEnter}
      onPointerLeave={() => clearTimeout(intentTimer.current)}
    >
      <button
        type="button"
        aria-label={
          overflowCount > 0
            ? t('{overflowCount, plural, one {Show # more image} other {Show # more images}}', {
                overflowCount,
              })
            : t('Open image')
        }
        disabled={!src || loaded?.hasFailed}
        className={`block cursor-zoom-in -outline-offset-2 disabled:cursor-default ${isSized ? 'absolute inset-0 size-full' : ''}`}
        onFocus={prefetch}
        onClick={open}
      >
        {blurred && !loaded && (
          <img src={blurred} alt="" className="absolute inset-0 size-full scale-110 object-cover blur-md" />
        )}
        {src && !loaded?.hasFailed ? (
          <img
            src={address}
            alt={alt}
            decoding="async"
            draggable={false}
            referrerPolicy="no-referrer"
            className={`relative block ${isTile ? 'size-full object-cover' : isSized ? 'size-full object-contain' : 'max-h-72'}`}
            onLoad={handleLoad}
            onError={() => setLoad({ src, hasFailed: true })}
          />
        ) : (
          <span className="flex items-center justify-center gap-2 px-3 py-2 text-xs text-muted">
            {loaded && <ImageOff aria-hidden className="size-4 shrink-0" />}
            {(loaded || !isSized) && <span className="truncate">{alt}</span>}
          </span>
        )}
        {overflowCount > 0 && (
          <span
            aria-hidden
            className="absolute inset-0 grid place-items-center bg-black/55 text-lg font-medium text-white backdrop-blur-xs"
          >
            {`+${overflowCount}`}
          </span>
        )}
      </button>
      {src && !loaded?.hasFailed && showActions && overflowCount === 0 && (
        <span className="quorvane-image-action-toolbar dark">
          <ImageActions image={image} size="sm" />
          <IconButton size="sm" label={t('Enlarge')} onPress={open}>
            <Maximize2 />
          </IconButton>
        </span>
      )}
    </span>
  )
}
