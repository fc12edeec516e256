/*
 * Switches an open window to German while a prompt is half written, then reloads it. The first
 * half checks that the typed text survives in the same element and that one language file is
 * enough. The second records the texts that appear during the reload, to find English ones that
 * show only briefly.
 */
import { expect } from 'vitest'
import { SUPPORTED_LOCALES } from '../renderer/contracts/settings/locales.ts'
import { journey } from './harness/journey.ts'
import { chooseSetting, goToSetting } from './steps/settings.ts'

// This test doesn't run on a phone, because the settings replace the thread's page there.
journey(
  'changes the language of an open window without losing typed text',
  { on: ['browser'] },
  async (app) => {
    const { page, openThread, enterComposer } = app
    await openThread({ title: 'Explain the cart' })
    // Take a handle, not a locator: a locator would find a replacement editor, while the handle
    // stays with this element, so `isConnected` below proves that it was kept.
    const editor = await (await enterComposer()).elementHandle()
    await editor!.fill('half a prompt')
    const scripts: string[] = []
    page.on('request', (request) => scripts.push(new URL(request.url()).pathname))

    await goToSetting(app, 'Language', 'general.language')
    await chooseSetting(app, 'general.language', 'Deutsch')
    await page.getByText('Sprache', { exact: true }).filter({ visible: true }).first().waitFor()
    await expect.poll(() => page.evaluate(() => document.documentElement.lang)).toBe('de')
    const isCatalog = (path: string) =>
      SUPPORTED_LOCALES.some((locale) => path.startsWith(`/assets/${locale}-`) && path.endsWith('.js'))
    // Listening began after the thread was open, so this counts only what the switch loaded: a
    // path such as `/assets/de-x.js`, and no other language.
    expect(scripts.filter(isCatalog)).toHaveLength(1)
    expect(await editor!.evaluate((element) => element.isConnected)).toBe(true)
    // Use `textContent`, because the settings hide the editor.
    expect(await editor!.textContent()).toBe('half a prompt')

    // Runs before the page's own scripts on the next load, so the observer sees the first render,
    // too.
    await page.addInitScript(() => {
      const seen = new Set<string>()
      const look = () =>
        document.querySelectorAll('#root *').forEach(({ textContent }) => seen.add(textContent))
      new MutationObserver(look).observe(document, { childList: true, subtree: true, characterData: true })
      Object.assign(window, { seen })
    })
    await app.reload()
    const textsSeen = () => page.evaluate(() => [...(window as unknown as { seen: Set<string> }).seen])
    await expect.poll(async () => (await textsSeen()).join()).toContain('Einstellungen')
    // The poll above has to come first, since an empty page would also contain no English texts.
    expect(
      (await textsSeen()).filter((text) => /^(?:Settings|Language|New thread|Loading…)$/.test(text)),
    ).toEqual([])
  },
)
