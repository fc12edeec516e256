import { Suspense, useEffect } from 'react'
import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import { DeferredLiveLightbox } from '../../shell/deferred/deferredFeatures.ts'
import { closeImageLightbox, useLightboxStore } from './lightbox/lightboxStore.ts'

/**
 * Shows images in the full window when the user opens them. Render it once in each window that can show a
 * conversation.
 */
export function ImageLightboxHost() {
  const request = useLightboxStore((state) => state.request)
  useEffect(() => closeImageLightbox, [])
  useClosedByBack(request !== undefined, closeImageLightbox)
  return <Suspense>{request && <DeferredLiveLightbox key={request.nonce} request={request} />}</Suspense>
}
