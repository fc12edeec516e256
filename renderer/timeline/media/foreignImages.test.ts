import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { fetchForeignImage, showImage } from './foreignImages.ts'
import { useImageSitesStore } from './useImageSitesStore.ts'

afterEach(stopFakeHosts)

it("asks again for an image in the host's own network once its site is trusted", async () => {
  const host = startFakeHost({
    fetchImage({ isOwnNetwork }: { isOwnNetwork?: boolean }) {
      if (!isOwnNetwork) throw Object.assign(new Error('No.'), { code: 'own_network' })
      return { dataUrl: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=' }
    },
  })
  const address = 'http://printer.home/ink.gif'
  expect(await fetchForeignImage(address)).toBe('')
  useImageSitesStore.getState().setShown('printer.home', true)
  expect(await fetchForeignImage(address)).toMatch(/^blob:/)
  expect(host.calls).toHaveLength(2)
})

it('asks again, while it is shown, for an image that failed on a bad line', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let isReachable = false
  const host = startFakeHost({
    fetchImage() {
      if (!isReachable) throw new Error('No line.')
      return { dataUrl: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=' }
    },
  })
  const address = 'https://a.dev/oven.gif'
  const leave = showImage(address)
  expect(await fetchForeignImage(address)).toBe('')
  isReachable = true
  await vi.advanceTimersByTimeAsync(10_000)
  expect(host.calls).toHaveLength(2)
  vi.useRealTimers()
  await expect.poll(() => fetchForeignImage(address)).toMatch(/^blob:/)
  leave()
})
