/*
 * Tests how an action that the browser refuses turns into a toast offer, with fakes for the toast
 * queue, the browser globals and the host. Each test attaches its queue and stubs the globals
 * before it installs the runtime and starts the action.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { installBrowserClientRuntime } from '../../runtime/clientRuntime.ts'
import { openAwaitedUrl } from '../../runtime/values/links.ts'
import { copyAwaitedText } from './withUserActivation.ts'
import { attachToastQueue, type ToastContent } from './toast.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  // This global is assigned directly, so `vi.unstubAllGlobals` doesn't reset it.
  globalThis.quorvane = undefined
})

it('offers to open a page again if the browser blocked it as a pop-up', async () => {
  const offers: ToastContent[] = []
  attachToastQueue({ add: ({ content }) => String(offers.push(content)), close: () => undefined })
  // `window.open` returns null when a pop-up is blocked.
  const open = vi.fn(() => null)
  vi.stubGlobal('window', { open })
  const openExternal = vi.fn(async () => undefined)
  globalThis.quorvane = { openExternal }
  installBrowserClientRuntime({ openExternal })

  await openAwaitedUrl('https://example.com/sign-in')
  expect(openExternal).not.toHaveBeenCalled()
  offers[0]!.actionProps!.onPress!()
  expect(openExternal).toHaveBeenCalledWith('https://example.com/sign-in')

  await openAwaitedUrl('javascript:alert(1)')
  expect(openExternal).toHaveBeenCalledWith('javascript:alert(1)') // It refuses this address.
  expect(open).toHaveBeenCalledOnce()
})

it('offers to copy only the latest text that the browser refused to copy', async () => {
  const shown = new Set<string>()
  attachToastQueue({
    // The key is the size before adding. The second offer is added while "0" is still open, so it
    // gets "1", and only then is "0" closed.
    add: () => (shown.add(`${shown.size}`), `${shown.size - 1}`),
    close: (key) => void shown.delete(key),
  })
  const writeText = vi.fn(async () => Promise.reject(new Error('No press.')))
  vi.stubGlobal('navigator', { clipboard: { writeText, write: async () => undefined } })
  vi.stubGlobal('ClipboardItem', class {})
  installBrowserClientRuntime({})
  await copyAwaitedText('first')
  await copyAwaitedText('second')
  expect([...shown]).toEqual(['1'])
  // A promise goes through `clipboard.write`, which succeeds here, so the open offer closes
  // although `writeText` still fails.
  await copyAwaitedText(Promise.resolve('taken within its press'))
  expect(shown.size).toBe(0)
  await copyAwaitedText('second')
  expect(shown.size).toBe(1)
  writeText.mockImplementation(async () => undefined as never)
  await copyAwaitedText('third')
  expect(shown.size).toBe(0)
})
