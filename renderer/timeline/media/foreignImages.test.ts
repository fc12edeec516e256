/*
 * Checks what happens to an image of another site after its host refuses or fails to load it: a
 * new request once the site is trusted, timed retries while it is shown, and a single question to
 * the user. The host is a fake, and the confirmation always accepts. The fetched images outlive
 * each test, so each test uses its own address.
 */
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { fetchForeignImage, showImage } from './foreignImages.ts'
import { useImageSitesStore } from './useImageSitesStore.ts'

vi.mock('../../frame/controls/askToConfirm.ts', () => ({ askToConfirm: vi.fn(async () => true) }))
afterEach(stopFakeHosts)

it('requests an image from the local network again once the user trusts its site', async () => {
  const host = startFakeHost({
    fetchImage({ isOwnNetwork }: { isOwnNetwork?: boolean }) {
      if (!isOwnNetwork) throw Object.assign(new Error('No.'), { code: 'own_network' })
      return { dataUrl: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=' }
    },
  })
  const address = 'http://printer.home/ink.gif'
  // Nobody has called `want` for this address, so it is refused without a question. This error
  // also schedules no retry.
  expect(await fetchForeignImage(address)).toBe('')
  useImageSitesStore.getState().setShown('printer.home', true)
  expect(await fetchForeignImage(address)).toMatch(/^blob:/)
  // Trusting the site already starts the second request. The fetch after it shares that request
  // instead of making a third.
  expect(host.calls).toHaveLength(2)
})

it('retries a visible image that failed because of a connection error', async () => {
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
  // The retry only reaches the host while the image is counted as shown. Without this call, the
  // timer would just forget the failed read.
  const leave = showImage(address)
  expect(await fetchForeignImage(address)).toBe('')
  isReachable = true
  await vi.advanceTimersByTimeAsync(10_000)
  expect(host.calls).toHaveLength(2)
  vi.useRealTimers()
  await expect.poll(() => fetchForeignImage(address)).toMatch(/^blob:/)
  leave()
})

it('asks the user only once whether to load an image from the local network, even if loading fails', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const host = startFakeHost({
    fetchImage({ isOwnNetwork }: { isOwnNetwork?: boolean }) {
      throw Object.assign(new Error('No.'), isOwnNetwork ? {} : { code: 'own_network' })
    },
  })
  const address = 'http://printer.home/paper.gif'
  // The first test left this site trusted, which would skip the question.
  useImageSitesStore.setState({ sites: [] })
  useImageSitesStore.getState().want(address)
  const leave = showImage(address)
  await fetchForeignImage(address)
  await vi.advanceTimersByTimeAsync(30_000)
  // The calls are the refused one, the one after the user agrees, and retries after 10 s and, with
  // the pause doubled, after 30 s.
  expect(host.calls).toHaveLength(4)
  expect(askToConfirm).toHaveBeenCalledOnce()
  leave()
})
