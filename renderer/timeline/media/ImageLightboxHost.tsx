import { useEffect } from 'react'
import { threadVideosAsLightboxItems, useThreadImages, useThreadVideos } from './collection/threadMedia.ts'
import { ImageLightboxView } from './lightbox/ImageLightboxView.tsx'
import {
  closeImageLightbox,
  syncLiveLightboxImages,
  useLightboxStore,
  type LightboxRequest,
} from './lightbox/lightboxStore.ts'

/** Once in each window that can show a conversation. */
export function ImageLightboxHost() {
  const request = useLightboxStore((state) => state.request)
  useEffect(() => closeImageLightbox, [])
  return request ? <OpenLightbox key={request.nonce} request={request} /> : null
}

function OpenLightbox({
  request: { liveThreadId, includeThreadVideos, images, initialIndex },
}: {
  request: LightboxRequest
}) {
  const threadImages = useThreadImages(liveThreadId)
  const videos = useThreadVideos(includeThreadVideos ? liveThreadId : undefined)
  useEffect(() => {
    if (!liveThreadId) return
    syncLiveLightboxImages(liveThreadId, [
      ...threadImages,
      ...threadVideosAsLightboxItems(videos, liveThreadId),
    ])
  }, [liveThreadId, threadImages, videos])
  return <ImageLightboxView images={images} initialIndex={initialIndex} onClose={closeImageLightbox} />
}
