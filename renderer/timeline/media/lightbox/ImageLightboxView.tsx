/*
 * Shows one image or video of a list in a full-window dialog, with buttons, keys, swipes and
 * thumbnails to move through the list. The selected place decides the item. For an image, the
 * gesture hook supplies a transform that the zoom buttons and the staged image share, while a
 * video gets its own player and no zoom. The staged image works out which address can be shown at
 * the moment: the preview, the full image, or neither, in which case a message or a button takes
 * its place.
 */
import { ChevronLeft, ChevronRight, X, ZoomIn, ZoomOut } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useState, type MouseEvent } from 'react'
import { Dialog, Modal, ModalOverlay } from 'react-aria-components/Modal'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { ImageActions } from '../ImageActions.tsx'
import { useImageAddress } from '../foreignImages.ts'
import { useImageVariantUrl } from '../imageResource.ts'
import { withCacheBuster } from '../localMediaUrls.ts'
import { imageSiteOf, useImageSitesStore, useMayFetchImage } from '../useImageSitesStore.ts'
import { VideoPlayer } from '../VideoPlayer.tsx'
import type { LightboxTransform } from './LightboxGestures.ts'
import { mediaKeyOf, type LightboxItem } from './lightboxStore.ts'
import { LightboxThumbnailStrip } from './LightboxThumbnailStrip.tsx'
import { useLightboxGestures } from './useLightboxGestures.ts'

const ZOOM_STEP = 0.5

type Props = { images: readonly LightboxItem[]; initialIndex: number; onClose: () => void }

/**
 * `images` must not be empty, because the selected item is read without a check. `initialIndex`
 * only counts on the first render, and is limited to the last item.
 */
export function ImageLightboxView({ images, initialIndex, onClose }: Props) {
  const [index, select] = usePlaceInList(images, initialIndex)
  const item = images[index]!
  const isVideo = item.kind === 'video'
  const hasOthers = images.length > 1
  // Wraps around at both ends. Of 3 images, going back from 0 gives (0 - 1 + 3) % 3 = 2, and going
  // on from 2 gives 0. Without adding the length, the remainder would be -1.
  const step = (by: number) => select((index + by + images.length) % images.length)
  // A video has no key here, and a single item has no step function, so there is nothing for a
  // swipe to move to.
  const { transform, zoomBy, onDoubleClick, stageProps } = useLightboxGestures(
    isVideo ? undefined : mediaKeyOf(item),
    hasOthers ? step : undefined,
  )

  // An effect event sees the `index` and `onClose` of the latest render, so the listener below can
  // be added just once and still step from the current image.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    // In a focused video, the arrow keys are left to the player. Escape closes the lightbox even
    // there.
    const isArrow =
      (event.key === 'ArrowLeft' || event.key === 'ArrowRight') && !(event.target instanceof HTMLVideoElement)
    if (event.key === 'Escape') onClose()
    else if (isArrow) step(event.key === 'ArrowLeft' ? -1 : 1)
    else return
    // Elements below the lightbox must not receive the key. Escape would also close a panel around the image.
    event.preventDefault()
    event.stopImmediatePropagation()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handleKey(event)
    // Listening in the capture phase lets this run before the handlers of the elements, which is
    // what makes stopping the event effective. The removal needs the same flag, or the listener
    // would stay.
    window.addEventListener('keydown', listener, true)
    return () => window.removeEventListener('keydown', listener, true)
  }, [])
  // Clicks on buttons or on the image bubble up to the same containers. Only a click on the empty
  // part of a container has it as its own target.
  const closeOnBackdrop = (event: MouseEvent) => event.target === event.currentTarget && onClose()

  return (
    <ModalOverlay
      isOpen
      onOpenChange={onClose}
      className="dark fixed inset-0 z-(--z-index-overlay) bg-black/90 text-foreground backdrop-blur-sm"
    >
      <Modal className="size-full">
        <Dialog
          aria-label={item.alt || (isVideo ? t('Video') : t('Image'))}
          className="flex size-full flex-col gap-2 p-3 pt-[max(0.75rem,env(safe-area-inset-top))] pb-[max(0.75rem,env(safe-area-inset-bottom))] outline-none select-none"
        >
          <div role="presentation" className="flex justify-end" onClick={closeOnBackdrop}>
            <IconButton label={t('Close')} tooltip={false} onPress={onClose}>
              <X />
            </IconButton>
          </div>
          <div className="relative min-h-0 flex-1">
            <div
              role="presentation"
              {...stageProps}
              className="flex size-full touch-none items-center justify-center overflow-hidden [container-type:size]"
              onClick={closeOnBackdrop}
            >
              {isVideo ? (
                <VideoPlayer
                  key={item.videoPath ?? item.src}
                  autoPlay
                  src={item.videoPath ?? item.src}
                  location={item.mediaLocation}
                  name={item.alt ?? item.fileName}
                  className="max-h-full max-w-full"
                />
              ) : (
                <StagedImage
                  key={mediaKeyOf(item)}
                  item={item}
                  transform={transform}
                  onDoubleClick={onDoubleClick}
                />
              )}
            </div>
            {hasOthers && (
              <>
                <IconButton
                  variant="tertiary"
                  label={t('Previous')}
                  tooltip={false}
                  className="absolute inset-y-0 start-0 my-auto bg-black/60 text-white"
                  onPress={() => step(-1)}
                >
                  <ChevronLeft />
                </IconButton>
                <IconButton
                  variant="tertiary"
                  label={t('Next')}
                  tooltip={false}
                  className="absolute inset-y-0 end-0 my-auto bg-black/60 text-white"
                  onPress={() => step(1)}
                >
                  <ChevronRight />
                </IconButton>
              </>
            )}
          </div>
          <div role="presentation" className="flex flex-col items-center gap-2" onClick={closeOnBackdrop}>
            <div className="flex min-h-control items-center gap-1 text-xs text-muted tabular-nums">
              {hasOthers && <span className="px-2">{`${index + 1} / ${images.length}`}</span>}
              {!isVideo && (
                <>
                  <IconButton
                    label={t('Zoom out')}
                    isDisabled={transform.scale <= 1}
                    onPress={() => zoomBy(-ZOOM_STEP)}
                  >
                    <ZoomOut />
                  </IconButton>
                  <span
                    aria-live="polite"
                    className="w-10 text-center"
                  >{`${Math.round(transform.scale * 100)}%`}</span>
                  <IconButton
                    label={t('Zoom in')}
                    isDisabled={transform.isLargest}
                    onPress={() => zoomBy(ZOOM_STEP)}
                  >
                    <ZoomIn />
                  </IconButton>
                  <ImageActions image={item} />
                </>
              )}
            </div>
            {hasOthers && <LightboxThumbnailStrip images={images} activeIndex={index} onSelect={select} />}
          </div>
        </Dialog>
      </Modal>
    </ModalOverlay>
  )
}

/** Keeps the selected image selected while others are added to the list. */
function usePlaceInList(images: readonly LightboxItem[], initialIndex: number) {
  // The key is kept with the index, because the index alone would point to another image once
  // items are added before it.
  const placeAt = (index: number) => ({ index, key: mediaKeyOf(images[index]!) })
  const [place, setPlace] = useState(() => placeAt(Math.min(initialIndex, images.length - 1)))
  const isChosen = (item?: LightboxItem) => item !== undefined && mediaKeyOf(item) === place.key
  // Try the stored index first, so that the chosen one of two items with the same key stays
  // chosen. If `b` was at 1 in [a, b] and the list becomes [x, a, b], index 1 no longer matches
  // and the search finds 2.
  const found = isChosen(images[place.index]) ? place.index : images.findIndex(isChosen)
  // If the image has left the list, show what is now in its place, or the last item. The stored
  // key stays, so the image is selected again if it returns.
  return [
    found >= 0 ? found : Math.min(place.index, images.length - 1),
    (index: number) => setPlace(placeAt(index)),
  ] as const
}

/**
 * Shows the preview until the full image is decoded, then the full image. The caller gives it a
 * key for each item, so no state carries over from one image to the next.
 */
function StagedImage({
  item,
  transform,
  onDoubleClick,
}: {
  item: LightboxItem
  transform: LightboxTransform
  onDoubleClick: (event: MouseEvent) => void
}) {
  const { previewSrc, width, height } = item
  const mayFetch = useMayFetchImage(item.src)
  // The resource's address is empty until its host has sent the image, so `item.src` stands in for
  // it. If the result is on another site, it is only fetched with permission, and `known` stays
  // empty until then.
  const { src: known, hasFailed } = useImageAddress(
    useImageVariantUrl(item.resource, 'focus') || item.src,
    mayFetch,
  )
  // Panning and zooming render this component again and again. The memo keeps the address the same
  // meanwhile.
  const full = useMemo(() => withCacheBuster(known), [known])
  // Decoding ahead only matters if there is a preview to replace. Without one, the full address is
  // used at once.
  const { value: isDecoded } = useLoaded(previewSrc && full, async () => {
    // `decode` resolves when the image is ready to paint, so the swap leaves no empty moment.
    await Object.assign(new Image(), { src: full }).decode()
    return true
  })
  const src = (!isDecoded && previewSrc) || full
  // A preview is shown even without permission for the full image. The button only appears if
  // there is nothing to show.
  if (!mayFetch && !src) {
    return (
      <Button variant="secondary" onPress={() => useImageSitesStore.getState().want(item.src)}>
        {t('Show image from {site}', { site: imageSiteOf(item.src) ?? '' })}
      </Button>
    )
  }
  // A failure to load the full image stays silent while a preview is visible.
  if (hasFailed && !src) return <p role="status">{t("The image couldn't be loaded.")}</p>
  if (!src) {
    return (
      <p role="status" className="text-muted">
        {t('Loading…')}
      </p>
    )
  }
  const { scale, pan, swipeX, animate } = transform
  // Show the preview in the size of the full image, so that nothing moves when the full image replaces it.
  const box = previewSrc &&
    width &&
    height && {
      width: `min(100cqw, 100cqh * ${width / height}, ${width}px)`,
      aspectRatio: `${width} / ${height}`,
    }
  // The translation comes before the scale, so `pan` and `swipeX` are distances on the screen that
  // zooming doesn't multiply. With known sizes, an image of 1600 by 900 in an area of 1000 by 1000
  // gets the least of 1000, 1778 and 1600 px as its width. Without a preview or sizes, only the
  // maximum sizes in the classes apply.
  return (
    <img
      src={src}
      alt={item.alt ?? ''}
      draggable={false}
      decoding="async"
      referrerPolicy="no-referrer"
      className={`max-h-full max-w-full ${scale > 1 ? 'cursor-grab active:cursor-grabbing' : ''} ${animate ? 'transition-transform duration-150 ease-out motion-reduce:transition-none' : ''}`}
      style={{ ...box, transform: `translate3d(${pan.x + swipeX}px, ${pan.y}px, 0) scale(${scale})` }}
      onDoubleClick={onDoubleClick}
    />
  )
}
