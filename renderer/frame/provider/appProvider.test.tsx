/*
 * Renders `AppProvider` in a browser and checks what it changes outside React: the class, data
 * attributes and CSS variables of the root element, the boot entry in `localStorage`, and the
 * calls to the host's `setWindowChrome`. The tests steer it through the shared settings store and
 * its props. All of this state is global, so it is put back after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { AppProvider } from './AppProvider.tsx'
import { useResolvedTheme } from './resolvedTheme.ts'

const root = document.documentElement
const setWindowChrome = vi.fn(async (_chrome: object) => ({ nativeCapable: true }))
const initial = useSharedSettingsStore.getState()

function desktopWindow() {
  const host = { platform: 'darwin', setWindowChrome }
  globalThis.quorvaneHost = host
  globalThis.quorvane = host
}

// `useAppearanceSettings` ignores the store until this flag is set, so without it later theme
// changes would have no effect.
beforeEach(() => useSharedSettingsStore.setState({ sharedSettingsHydrated: true }))
afterEach(() => {
  // `true` replaces the state instead of merging, so no key set by a test survives.
  useSharedSettingsStore.setState(initial, true)
  localStorage.clear()
  setWindowChrome.mockClear()
  delete globalThis.quorvaneHost
  delete globalThis.quorvane
})

const Appearance = () => <output>{useResolvedTheme()}</output>

it('follows the theme settings, and remembers the background for the next start', async () => {
  await render(
    <AppProvider>
      <Appearance />
    </AppProvider>,
  )
  expect(root.className).toBe('dark')
  expect(root.style.getPropertyValue('--background')).toBe('')

  useSharedSettingsStore.setState({ themeMode: 'light', themePreset: 'nord' })
  await expect.poll(() => root.className).toBe('light')
  expect(root.dataset).toMatchObject({ theme: 'light', themePreset: 'nord' })
  expect(root.style.getPropertyValue('--background')).toBe('#eceff4')
  expect(document.querySelector('output')?.textContent).toBe('light')
  expect(JSON.parse(localStorage.getItem('quorvane-boot')!)).toEqual({ appearance: 'light', bg: '#eceff4' })
})

it('uses the theme of the last session until the settings have loaded', async () => {
  localStorage.setItem('quorvane-shared-settings', JSON.stringify({ themeMode: 'light' }))
  // The stored copy is read once, on mount, so it has to be written before rendering.
  useSharedSettingsStore.setState({ sharedSettingsHydrated: false })
  await render(<AppProvider>{null}</AppProvider>)
  expect(root.className).toBe('light')
})

it("matches the desktop window's frame to the theme, and makes it translucent once there is content", async () => {
  desktopWindow()
  useSharedSettingsStore.setState({ sidebarGlassTint: { light: null, dark: 0 } })
  const { rerender } = await render(<AppProvider>{null}</AppProvider>)
  expect(setWindowChrome).toHaveBeenLastCalledWith(
    expect.objectContaining({ appearance: 'dark', symbolColor: '#fafafa', materialEnabled: false }),
  )
  expect(root.dataset.sidebarGlass).toBe('off')

  await rerender(<AppProvider contentReady>{null}</AppProvider>)
  // The mark is set only after the host's promise resolves, hence the polling.
  await expect.poll(() => root.dataset.nativeMaterial).toBe('on')
  // A tint of 0 is a value, not a missing one.
  expect(root.style.getPropertyValue('--sidebar-glass-tint')).toContain(' 0%')
  setWindowChrome.mockClear()

  await rerender(
    <AppProvider contentReady syncWindowChrome={false}>
      {null}
    </AppProvider>,
  )
  useSharedSettingsStore.setState({ themeMode: 'light' })
  // Waiting for the new class proves that the change was rendered. Otherwise, the next check could
  // pass too early.
  await expect.poll(() => root.className).toBe('light')
  expect(setWindowChrome).not.toHaveBeenCalled()
})
