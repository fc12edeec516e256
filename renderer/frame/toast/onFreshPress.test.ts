/*
 * Checks the way from a held-back page to a toast that opens it with a new press, using a fake
 * toast queue and a fake `window`.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { installBrowserClientRuntime } from '../../runtime/clientRuntime.ts'
import { openAwaitedUrl } from '../../runtime/values/links.ts'
import { attachToastQueue, type ToastContent } from './toast.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  globalThis.quorvane = undefined
})

it('offers a page again that the browser held back, since its address came after the press', async () => {
  const offers: ToastContent[] = []
  attachToastQueue({ add: ({ content }) => String(offers.push(content)), close: () => undefined })
  const link = { href: '', click: vi.fn() }
  const page = { document: { createElement: () => link } }
  // The first call returns null, as `window.open` does for a blocked pop-up, and later calls
  // return a page.
  const open = vi.fn().mockReturnValueOnce(null).mockReturnValue(page)
  vi.stubGlobal('window', { open })
  globalThis.quorvane = {}
  installBrowserClientRuntime({})

  await openAwaitedUrl('https://example.com/sign-in')
  expect(link.click).not.toHaveBeenCalled()
  offers[0]!.actionProps!.onPress!()
  // The press handler doesn't return its promise, so the test has to wait for the click.
  await vi.waitFor(() => expect(link.click).toHaveBeenCalled())
  expect(link.href).toBe('https://example.com/sign-in')
  expect(offers).toHaveLength(1)
})
