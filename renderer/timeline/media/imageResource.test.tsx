/*
 * Checks that an image appears by itself after its first requests fail, both through the hook and
 * in the attachment bar. The cache and the readiness layer are real, and only the loading of bytes
 * and the object addresses are replaced.
 */
import { expect, it } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'
import { AttachmentBar } from '../../composer/attachments/AttachmentBar.tsx'
import { createImageReadiness } from '../../runtime/images/imageReadiness.ts'
import { ImageResolutionCache } from '../../runtime/images/imageResolutionCache.ts'
import { createImageResource, useImageVariantUrl } from './imageResource.ts'

const URL_OF_IMAGE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

/** Serves an image whose first two requests are lost with the connection. */
function servePatchily() {
  // Each call has its own count and cache, so the tests don't affect each other. Requests fail at
  // 2 and 1, and succeed from 0 on.
  let losses = 2
  const cache = new ImageResolutionCache({
    fetchBytes: async () => {
      if (losses-- > 0) throw new Error('connection lost')
      return { bytes: new Uint8Array([1]), contentType: 'image/png' }
    },
    // The bytes above are no real image, so hand out an address that a browser can show.
    createObjectUrl: () => URL_OF_IMAGE,
    revokeObjectUrl: () => undefined,
    retryWindowMs: 20,
  })
  return createImageReadiness(cache)
}

it('shows an image once the connection is back, without reopening the thread', async () => {
  const image = createImageResource(servePatchily(), '/work/cake.png')
  const { result } = await renderHook(() => useImageVariantUrl(image, 'foreground'))
  // Nothing here renders the hook again or requests the image, so the retry has to come from the
  // hook and the cache.
  await expect.poll(() => result.current).toBe(URL_OF_IMAGE)
})

it('shows an image attached to a message once the connection is back', async () => {
  const attachment = { id: '1', name: 'cake.png', path: '/work/cake.png', isImage: true }
  const readiness = servePatchily()
  const { container } = await render(
    <AttachmentBar attachments={[attachment]} remoteImageReadiness={readiness} />,
  )
  await expect.poll(() => container.querySelector('img')?.alt).toBe('cake.png')
})
