/*
 * Tests the folder picker in a real browser page with a simulated host, covering a choice made
 * during loading and a start path that no longer exists.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { callHost } from '../../runtime/bridge.ts'
import { RemoteHostFolderPicker } from './MachineFolderPicker.tsx'

// Replaces only `callHost` and keeps the module's other exports. Without a `desktopId`, the picker
// lists folders through that function.
vi.mock('../../runtime/bridge.ts', async (original) => ({ ...(await original<object>()), callHost: vi.fn() }))

it("selects the last opened folder even if the host hasn't listed it yet", async () => {
  const home = {
    path: '/home/robin',
    homePath: '/home/robin',
    entries: [{ name: 'code', path: '/home/robin/code', type: 'directory' }],
    truncated: false,
  }
  // The empty path returns the home folder. Any other path gets a promise that never settles,
  // which keeps the opened folder loading.
  vi.mocked(callHost).mockImplementation((async (_name: string, { path }: { path: string }) =>
    path === '' ? home : new Promise(() => undefined)) as never)
  const onSelect = vi.fn()
  await render(
    <RemoteHostFolderPicker title="Choose a folder" onClose={() => undefined} onSelect={onSelect} />,
  )
  await page.getByRole('button', { name: 'code' }).click()
  await page.getByRole('button', { name: 'Use this folder' }).click()
  expect(onSelect).toHaveBeenCalledWith('/home/robin/code')
})

it('starts in the nearest folder that still exists', async () => {
  const code = { path: '/home/robin/code', homePath: '/home/robin', entries: [], truncated: false }
  // The start path fails twice before it succeeds: ".../code/old/shop" becomes ".../code/old/",
  // then ".../code/", which is the only path answered here.
  vi.mocked(callHost).mockImplementation((async (_name: string, { path }: { path: string }) => {
    if (path === '/home/robin/code/') return code
    throw Object.assign(new Error(`"${path}" doesn't exist.`), { code: 'ENOENT' })
  }) as never)
  const onSelect = vi.fn()
  await render(
    <RemoteHostFolderPicker
      title="Choose a folder"
      initialPath="/home/robin/code/old/shop"
      onClose={() => undefined}
      onSelect={onSelect}
    />,
  )
  // Finding this text proves that loading has ended. Before that, the button would still select
  // the missing start path.
  await page.getByText('This folder is empty.').click()
  await page.getByRole('button', { name: 'Use this folder' }).click()
  // The slash at the end is gone because a loaded folder is reported by the listing's own path.
  expect(onSelect).toHaveBeenCalledWith('/home/robin/code')
})
