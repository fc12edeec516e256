/*
 * Draws a scrolling row of thumbnail buttons and reports a click through `onSelect`. Each
 * thumbnail combines its distance from the active index with an IntersectionObserver on the row to
 * decide whether it may load and how urgently. It then shows the first source it has: the
 * resource's preview, a preview stored on the item, or the image's own address. Without a source,
 * and for videos, it shows an icon.
 */
import { Image as ImageSymbol, Video } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { t } from '../../../frame/text/t.ts'
import { useImageAddress } from '../foreignImages.ts'
import { useImageVariantUrl } from '../imageResource.ts'
import { useMayFetchImage } from '../useImageSitesStore.ts'
import { withThumbnailSize } from '../withThumbnailSize.ts'
import { mediaKeyOf, type LightboxItem } from './lightboxStore.ts'

/**
 * Matches the `size-13` class (13 × 4 px at the default root font size), so change both together.
 */
const EDGE_PX = 52
const FOREGROUND_DISTANCE = 6
const PREFETCH_DISTANCE = 12

type Props = { images: readonly LightboxItem[]; activeIndex: number; onSelect: (index: number) => void }

/** Loads only the thumbnails that are visible or near the current image, because there may be hundreds. */
export function LightboxThumbnailStrip({ images, ...props }: Props) {
  return (
    <ul
      aria-label={t('Image')}
      className="flex max-w-full gap-1.5 overflow-x-auto p-1 [scrollbar-width:none]"
    >
      {images.map((item, index) => (
        <LightboxThumbnail
          key={`${mediaKeyOf(item)}:${index}`}
          item={item}
          index={index}
          count={images.length}
          {...props}
        />
      ))}
    </ul>
  )
}

function LightboxThumbnail({
  item,
  index,
  count,
  activeIndex,
  onSelect,
}: Omit<Props, 'images'> & { item: LightboxItem; index: number; count: number }) {
  const element = useRef<HTMLLIElement>(null)
  const [isInSight, setInSight] = useState(false)
  useEffect(() => {
    // Several changes can arrive in one call, and the last entry is the newest. The margin makes
    // thumbnails up to 120 px outside the row count as in sight.
    const observer = new IntersectionObserver((entries) => setInSight(entries.at(-1)!.isIntersecting), {
      root: element.current!.parentElement,
      rootMargin: '120px',
    })
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [])
  const isActive = index === activeIndex
  useEffect(() => {
    if (isActive) element.current?.scrollIntoView({ block: 'nearest', inline: 'center' })
  }, [isActive])

  const distance = Math.abs(index - activeIndex)
  // With image 20 active, number 26 still loads in the foreground, 32 is prefetched, and 33 waits
  // until it is scrolled into sight.
  const isNear = isInSight || distance <= FOREGROUND_DISTANCE
  const mayLoad = isNear || distance <= PREFETCH_DISTANCE
  const preview = useImageVariantUrl(
    mayLoad ? item.resource?.preview : undefined,
    isNear ? 'foreground' : 'prefetch',
  )
  const mayFetch = useMayFetchImage(item.src)
  // A hook can't be skipped, so a video passes an empty address instead of its own.
  const { src: own } = useImageAddress(item.kind === 'video' ? '' : item.src, mayLoad && mayFetch)
  // `||` also passes over empty strings. Only the image's own address needs `mayFetch`.
  const src = preview || item.previewSrc || item.stripPreviewSrc || (mayLoad && mayFetch ? own : '')
  const isVideo = item.kind === 'video'
  const label = isVideo ? t('Video') : t('Image {position} of {count}', { position: index + 1, count })
  return (
    <li ref={element} className="shrink-0">
      <button
        type="button"
        aria-label={label}
        aria-current={isActive}
        title={item.alt ?? item.fileName ?? label}
        className={`grid size-13 cursor-pointer place-items-center overflow-hidden rounded-md bg-content-fill text-muted ${isActive ? 'ring-2 ring-foreground' : 'opacity-60 hover:opacity-100'}`}
        onClick={() => onSelect(index)}
      >
        {isVideo ? (
          <Video className="size-4" />
        ) : src ? (
          <img
            src={withThumbnailSize(src, EDGE_PX * 2 * Math.max(1, devicePixelRatio)) ?? src}
            alt=""
            draggable={false}
            className="size-13 object-cover"
          />
        ) : (
          <ImageSymbol className="size-4" />
        )}
      </button>
    </li>
  )
}
