/*
 * Tests the scripts that run in the page before the client starts, in a real browser because they
 * depend on layout, storage and computed styles. Each test prepares storage, the viewport or the
 * document, calls one function and reads the result from the same page. The tests share that page,
 * so what they change has to be undone.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { bootScreen } from './bootScreen.ts'
import { markLayout } from './markLayout.ts'
import { paintStoredAppearance } from './paintStoredAppearance.ts'
import { renameStoredKeys } from './renameStoredKeys.ts'
import { supplyRandomUuid } from './supplyRandomUuid.ts'

const root = document.documentElement

// Doesn't reset the classes and attributes of the root element, so a test that depends on them
// sets them itself.
afterEach(async () => {
  localStorage.clear()
  root.removeAttribute('style')
  vi.restoreAllMocks()
  await page.viewport(1280, 800)
})

// The limit is `max-width: 767px`, so 767 is the last compact width and 768 the first wide one.
it('marks narrow viewports as compact', async () => {
  await page.viewport(767, 800)
  markLayout()
  expect(root.hasAttribute('data-compact-layout')).toBe(true)
  await page.viewport(768, 800)
  markLayout()
  expect(root.hasAttribute('data-compact-layout')).toBe(false)
  expect(root.dataset.clientHost).toBe('browser')
})

it("copies stored values from the app's former name to its new one, but overwrites nothing", () => {
  localStorage.setItem('embervale-app-v2', 'old')
  localStorage.setItem('embervale-boot', 'old')
  localStorage.setItem('quorvane-boot', 'new')
  renameStoredKeys()
  // The old keys stay, and `quorvane-boot` keeps its own value.
  expect(Object.fromEntries(Object.entries(localStorage))).toEqual({
    'embervale-app-v2': 'old',
    'embervale-boot': 'old',
    'quorvane-app-v2': 'old',
    'quorvane-boot': 'new',
  })
})

it.each([
  [
    'the appearance of the last session',
    '{"appearance":"light","bg":"#eceff4"}',
    '{"themeMode":"dark"}',
    'light',
  ],
  ['the appearance in the settings', null, '{"themeMode":"light"}', 'light'],
  ['the appearance of the system', null, '{"themeMode":"system"}', 'light'],
  ['a dark appearance on a first visit', null, null, 'dark'],
  ['a dark appearance if the stored values are invalid', '{', '{"themeMode":"light"}', 'dark'],
])('starts with %s', (_name, boot, settings, appearance) => {
  // The invalid `{` makes parsing throw before the settings are read, so this class remains
  // although they say light.
  root.className = 'dark'
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: false } as MediaQueryList) // The system prefers light.
  if (boot) localStorage.setItem('quorvane-boot', boot)
  if (settings) localStorage.setItem('quorvane-shared-settings', settings)
  paintStoredAppearance()
  expect(root.className).toBe(appearance)
  // The same colour as #eceff4, in the form in which browsers return it.
  if (boot?.includes('bg')) expect(root.style.backgroundColor).toBe('rgb(236, 239, 244)')
})

it('covers a desktop window until the app is rendered', async () => {
  // With a host set, bootScreen returns before it starts its timer or registers a service worker,
  // so neither outlives the test.
  vi.stubGlobal('quorvaneHost', {})
  document.body.innerHTML = `<div id="root"></div><div id="quorvane-boot" hidden>
    <p id="quorvane-boot-status"></p><button id="quorvane-boot-retry" hidden></button></div>`
  bootScreen()
  const screen = document.getElementById('quorvane-boot')!
  expect(screen.innerText).toBe('Loading…')
  document.getElementById('root')!.append(document.createElement('main'))
  // The observer reports the new element only after the current code has finished, so poll.
  await expect.poll(() => screen.hidden).toBe(true)
  document.body.innerHTML = ''
  vi.unstubAllGlobals()
})

it('creates random ids if the browser has no function for that', () => {
  const own = crypto.randomUUID
  // An own property hides the browser's method. It is writable so that the last line can assign
  // the method again.
  Object.defineProperty(crypto, 'randomUUID', { value: undefined, configurable: true, writable: true })
  supplyRandomUuid()
  expect(crypto.randomUUID()).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)
  crypto.randomUUID = own
})
