import { expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { createImageReadiness } from '../../runtime/images/imageReadiness.ts'
import { ImageResolutionCache } from '../../runtime/images/imageResolutionCache.ts'
import { createImageResource, useImageVariantUrl } from './imageResource.ts'

it('shows an image once the connection is back, without reopening the thread', async () => {
  let losses = 2
  const cache = new ImageResolutionCache({
    fetchBytes: async () => {
      if (losses-- > 0) throw new Error('connection lost')
      return { bytes: new Uint8Array([1]), contentType: 'image/png' }
    },
    createObjectUrl: () => 'blob:image',
    revokeObjectUrl: () => undefined,
    retryWindowMs: 20,
  })
  const image = createImageResource(createImageReadiness(cache), '/work/cake.png')
  const { result } = await renderHook(() => useImageVariantUrl(image, 'foreground'))
  await expect.poll(() => result.current).toBe('blob:image')
})
