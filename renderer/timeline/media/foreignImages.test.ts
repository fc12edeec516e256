import { afterEach, expect, it } from 'vitest'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { fetchForeignImage } from './foreignImages.ts'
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
