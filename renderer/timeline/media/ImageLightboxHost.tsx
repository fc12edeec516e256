import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import { DeferredImageLightboxView } from '../../shell/deferred/deferredFeatures.ts'
import { Suspense, useEffect } from 'react'
import { threadVideosAsLightboxItems, useThreadImages, useThreadVideos } from './collection/threadMedia.ts'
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
  useClosedByBack(request !== undefined, closeImageLightbox)
  return <Suspense>{request && <OpenLightbox key={request.nonce} request={request} />}</Suspense>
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
  return (
    <DeferredImageLightboxView images={images} initialIndex={initialIndex} onClose={closeImageLightbox} />
  )
}
