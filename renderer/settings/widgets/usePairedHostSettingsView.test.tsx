/*
 * Checks that edits to a paired host's settings show at once and are later merged with changes
 * made there. A fake client stands in for the host, and both share the `host` object. Each write
 * waits until the test calls `host.answer`, which keeps the host slow for as long as needed.
 */
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { DesktopSettings } from '../../contracts/settings/desktopSettings.ts'
import { rebaseWrite, type SettingsWrite } from '../../contracts/settings/settingsWrite.ts'
import { DEFAULT_SHARED_SETTINGS } from '../../contracts/settings/sharedSettings.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { usePairedHostSettingsView } from './usePairedHostSettingsView.ts'

/**
 * Hoisted because `vi.mock` runs before the imports, and its factory uses this object.
 */
const host = vi.hoisted(() => ({ settings: {} as unknown as DesktopSettings, answer: () => {} }))
vi.mock('../../remote/clients/withClient.ts', () => ({
  withClient: (_key: string, work: (client: unknown) => unknown) =>
    work({
      settings: async () => host.settings,
      async updateSettings(write: SettingsWrite) {
        // Each write replaces `answer`, so a call releases only the latest one.
        await new Promise<void>((resolve) => (host.answer = resolve))
        // Rebases the write on what the host has by now, not on what the window last saw.
        return (host.settings = { ...host.settings, ...rebaseWrite(write, host.settings) } as DesktopSettings)
      },
    }),
}))

it('shows changed settings before a slow host answers, and keeps what others changed there', async () => {
  host.settings = { ...DEFAULT_SHARED_SETTINGS, searchExclude: { a: true } }
  remoteServers.setState({ runtime: { attic: { status: 'online', projects: [], threads: [] } } })
  const { result, act } = await renderHook(() => usePairedHostSettingsView('attic'))
  await expect.poll(() => result.current.settings?.searchExclude).toEqual({ a: true })

  // Changed behind the hook's back, so the next update doesn't contain `theirs`.
  host.settings = { ...host.settings, searchExclude: { a: true, theirs: true } }
  await act(() => result.current.update({ searchExclude: { a: true, mine: true } }))
  await act(() => result.current.update({ searchUseIgnoreFiles: false }))
  expect(result.current.settings).toMatchObject({
    searchExclude: { a: true, mine: true },
    searchUseIgnoreFiles: false,
  })
  // Repeats until the second write has arrived, as a single answer might release only the first.
  await vi.waitFor(() => {
    host.answer()
    expect(host.settings.searchUseIgnoreFiles).toBe(false)
  })
  // `mine` comes from the write and `theirs` from the host.
  await expect
    .poll(() => result.current.settings?.searchExclude)
    .toEqual({ a: true, mine: true, theirs: true })
})
