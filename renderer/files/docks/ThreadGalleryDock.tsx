/*
 * Shows a thread's pictures and videos as tiles in two rows that scroll sideways, and opens the
 * lightbox at the tile that was clicked. The lightbox gets one list with the pictures first and
 * the videos after them, so the tiles must use the same order. Each picture tile decides for
 * itself whether it may fetch its image and at which priority; video tiles show only an icon and a
 * name. As no summary is passed, the dock starts expanded.
 */
import { Images, Play } from 'lucide-react'
import { useImageThumbnailUrl } from '../../composer/attachments/useImageThumbnailUrl.ts'
import { t } from '../../frame/text/t.ts'
import {
  threadVideosAsLightboxItems,
  useThreadImages,
  useThreadVideos,
} from '../../timeline/media/collection/threadMedia.ts'
import { useImageAddress } from '../../timeline/media/foreignImages.ts'
import { useImageVariantUrl } from '../../timeline/media/imageResource.ts'
import {
  type LightboxItem,
  mediaKeyOf,
  openImageLightbox,
} from '../../timeline/media/lightbox/lightboxStore.ts'
import { useMayFetchImage } from '../../timeline/media/useImageSitesStore.ts'
import { useImageViewportPriority } from '../../timeline/media/useImageViewportPriority.ts'
import { useLoadedCount } from '../../threads/history/useLoadedCount.ts'
import { CollapsibleDock } from './CollapsibleDock.tsx'
import { DOCK_TITLES } from './dockTitles.ts'

/**
 * Has to match the w-40 in TILE, which is 10rem or 160 px at the default font size. Thumbnails are
 * requested for this width.
 */
const TILE_PX = 160
const TILE =
  'relative h-24 w-40 overflow-hidden rounded-md bg-default -outline-offset-2 outline-focus hover:brightness-90 focus-visible:outline-2'

/** Shows all pictures and videos of a thread, with the newest first. */
export function ThreadGalleryDock({ threadId, visible }: { threadId: string; visible: boolean }) {
  const images = useThreadImages(threadId)
  const videos = useThreadVideos(threadId)
  const count = useLoadedCount(threadId, images.length + videos.length)
  // The index refers to the joined list. With 3 pictures, the second video has index 1 among the
  // videos and opens at 3 + 1 = 4.
  const open = (index: number) =>
    openImageLightbox([...images, ...threadVideosAsLightboxItems(videos, threadId)], index, {
      liveThreadId: threadId,
      includeThreadVideos: true,
    })
  return (
    <CollapsibleDock icon={Images} title={t(DOCK_TITLES.images)} count={count}>
      <div className="grid auto-cols-max grid-flow-col grid-rows-[auto_auto] gap-1 overflow-x-auto">
        {images.map((image, index) => (
          <button
            key={mediaKeyOf(image)}
            type="button"
            aria-label={t('Image {position} of {count}', { position: index + 1, count: images.length })}
            title={image.alt || t('Image')}
            className={TILE}
            onClick={() => open(index)}
          >
            <ThreadGalleryThumbnail image={image} visible={visible} />
          </button>
        ))}
        {videos.map(({ target, name }, index) => (
          <button
            key={target}
            type="button"
            aria-label={t('Video {position} of {count}: {name}', {
              position: index + 1,
              count: videos.length,
              name,
            })}
            title={name || t('Video')}
            className={`${TILE} grid place-items-center`}
            onClick={() => open(images.length + index)}
          >
            <Play aria-hidden className="size-5 text-muted" />
            <span className="absolute inset-x-2 bottom-1 truncate text-xs">{name}</span>
          </button>
        ))}
      </div>
    </CollapsibleDock>
  )
}

/** Loads a picture from another machine only while its tile is visible. */
function ThreadGalleryThumbnail({ image, visible }: { image: LightboxItem; visible: boolean }) {
  // All hooks below run before the early return, because React needs the same hooks on every
  // render.
  const { viewportRef, priority } = useImageViewportPriority(visible)
  const mayFetch = useMayFetchImage(image.src)
  // The preview is requested only while the tile has foreground priority. Until its address is
  // there, or if the picture has no preview, the picture's own address is used.
  const known =
    useImageVariantUrl(priority === 'foreground' ? image.resource?.preview : undefined, 'foreground') ||
    image.src
  const { src } = useImageAddress(known, mayFetch)
  // While fetching isn't allowed, the address is withheld here too, so that no thumbnail is made
  // from it.
  const { displaySrc, onLoad } = useImageThumbnailUrl(mayFetch ? src : '', TILE_PX, { resolutionScale: 2 })
  // Shows an icon in place of the picture, with no img element that would make the browser load
  // the address.
  if (!mayFetch) return <Images aria-hidden className="m-auto size-5 text-muted" />
  // The span is rendered even without an address, since viewportRef needs an element to observe.
  // Without it, the tile's priority couldn't follow its position.
  return (
    <span ref={viewportRef} className="block size-full">
      {src && (
        <img
          src={displaySrc}
          alt=""
          loading="lazy"
          decoding="async"
          draggable={false}
          className="size-full object-cover"
          onLoad={onLoad}
        />
      )}
    </span>
  )
}
