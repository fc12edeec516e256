/*
 * Connects an open lightbox to its thread: it reads the thread's images, and its videos if
 * requested, and writes them to the lightbox store. The viewer gets the request's `images`, not
 * these lists.
 */
import { useEffect } from 'react'
import { threadVideosAsLightboxItems, useThreadImages, useThreadVideos } from '../collection/threadMedia.ts'
import { ImageLightboxView } from './ImageLightboxView.tsx'
import { closeImageLightbox, syncLiveLightboxImages, type LightboxRequest } from './lightboxStore.ts'

/** Adds the images that a thread gets while the lightbox is open. */
export function LiveLightbox({
  request: { liveThreadId, includeThreadVideos, images, initialIndex },
}: {
  request: LightboxRequest
}) {
  const threadImages = useThreadImages(liveThreadId)
  const videos = useThreadVideos(includeThreadVideos ? liveThreadId : undefined)
  // `images` isn't a dependency, because the sync itself replaces that list in the store.
  useEffect(() => {
    if (!liveThreadId) return
    syncLiveLightboxImages(liveThreadId, [
      ...threadImages,
      ...threadVideosAsLightboxItems(videos, liveThreadId),
    ])
  }, [liveThreadId, threadImages, videos])
  return <ImageLightboxView images={images} initialIndex={initialIndex} onClose={closeImageLightbox} />
}
