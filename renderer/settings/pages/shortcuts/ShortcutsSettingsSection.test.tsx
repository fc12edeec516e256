/*
 * Tests the shortcut list in two situations where it could mislead the user: when the stored
 * shortcuts can't be read, and when an open overlay makes commands unavailable.
 */
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import { useKeybindingStore } from '../../../shell/keys/useKeybindingStore.ts'
import { useOverlayStack } from '../../../shell/overlays/useOverlayStack.ts'
import { ShortcutsSettingsSection } from './ShortcutsSettingsSection.tsx'

it("explains why it shows the default shortcuts while the user's own can't be read", async () => {
  // Only the first read fails, so the later `load()` succeeds.
  const getKeybindings = vi.fn().mockRejectedValueOnce(new Error('keybindings.json is not valid JSON.'))
  getKeybindings.mockResolvedValue({ path: '/keybindings.json', file: { version: 1, keybindings: [] } })
  vi.stubGlobal('quorvane', { platform: 'linux', getKeybindings })
  // `true` replaces the whole state instead of merging it. The section loads the shortcuts only if
  // the store isn't marked as loaded.
  useKeybindingStore.setState(useKeybindingStore.getInitialState(), true)
  await render(<ShortcutsSettingsSection />)
  const alert = page.getByRole('alert')
  await expect.element(alert).toHaveTextContent('keybindings.json is not valid JSON.')
  // Loading through the store, not the component, shows that the alert depends on the store's
  // state.
  await useKeybindingStore.getState().load()
  await expect.element(alert).not.toBeInTheDocument()
  vi.unstubAllGlobals()
})

it("lists shortcuts even if their commands can't be used while the settings are open", async () => {
  function SettingsOverThreads() {
    useOverlayStack(true)
    return <ShortcutsSettingsSection />
  }
  await render(<SettingsOverThreads />)
  await page.getByRole('searchbox', { name: 'Search shortcuts' }).fill('thread rename')
  await expect.element(page.getByText('Rename thread')).toBeInTheDocument()
})
