import { afterEach, expect, it, vi } from 'vitest'
import { installBrowserClientRuntime } from '../runtime/clientRuntime.ts'
import { openWrittenLink } from './openWrittenLink.ts'

afterEach(() => vi.unstubAllGlobals())

it.each([
  ['a page of the host, from a phone', 'lan.test', 'http://localhost:5173/a', 'browserCreateTab'],
  ['a page of the host, on the host', 'localhost', 'http://localhost:5173/a', 'openExternal'],
  ['a page of somebody else, from a phone', 'lan.test', 'https://a.dev/', 'openExternal'],
])('opens where it can be reached: %s', async (_what, hostname, url, expected) => {
  vi.stubGlobal('location', { hostname })
  const calls: string[] = []
  const note = (name: string) => async () => void calls.push(name)
  const names = ['openExternal', 'browserCreateTab']
  installBrowserClientRuntime(Object.fromEntries(names.map((name) => [name, note(name)])))
  openWrittenLink(url)
  await expect.poll(() => calls).toEqual([expected])
})
