/*
 * Operates the product's built-in browser and its password manager. Visiting a page needs the
 * address bar, so `openBrowser` has to come first; `openPasswords` does that itself and leaves the
 * page on which `savePassword` can start.
 */
import type { Page } from 'playwright-core'
import type { AppWindow } from '../harness/appWindow.ts'

export const tab = (page: Page, title: string) =>
  page.locator('.quorvane-browser-tab').getByRole('button', { name: title, exact: true })

/** The page in the visible tab of the product's browser, whether it is drawn on a canvas or as images. */
export const shownPage = (page: Page) =>
  page.locator('canvas[data-tab-id][aria-busy=false], [role=application] img').filter({ visible: true })

export async function openBrowser({ page, press, windowKind }: AppWindow): Promise<void> {
  if (windowKind === 'phone') {
    await press(page.getByRole('button', { name: 'More', exact: true }))
    await press(page.getByRole('button', { name: 'Browser', exact: true }))
  } else await press(page.getByRole('button', { name: 'Show browser' }))
  await page.getByRole('combobox', { name: 'Address' }).waitFor()
}

/**
 * Returns only when the tab has the expected title and its picture is ready to be clicked.
 */
export async function visit({ page }: AppWindow, address: string, title: string): Promise<void> {
  const bar = page.getByRole('combobox', { name: 'Address' })
  await bar.fill(address)
  await bar.press('Enter')
  await tab(page, title).waitFor()
  await shownPage(page).waitFor()
  // In browsers and on phones, the first picture may still have the page's previous size. Its empty edges ignore clicks.
  await page.waitForFunction(() => {
    const picture = document.querySelector<HTMLImageElement>('[role=application] img')
    // Without an image the page is drawn on a canvas, and there is nothing to compare.
    if (!picture) return true
    const { naturalWidth, naturalHeight, clientWidth, clientHeight } = picture
    // Compares proportions, not sizes. An 800×600 picture in a 1000×500 area gives 1.33 against 2
    // and keeps waiting, while 1000×502 gives about 1.99 and passes. An image that hasn't loaded
    // gives 0/0, which is never below the limit.
    return Math.abs(naturalWidth / naturalHeight - clientWidth / clientHeight) < 0.02
  })
}

export async function openPasswords(app: AppWindow): Promise<void> {
  const { page, press } = app
  await openBrowser(app)
  await press(page.getByRole('button', { name: 'Browser menu' }))
  await press(page.getByRole('menuitem', { name: 'Passwords' }))
  await page.getByRole('tablist', { name: 'Password manager' }).waitFor()
}

export async function savePassword(
  { page, press }: AppWindow,
  { site, user, password }: { site: string; user: string; password: string },
): Promise<void> {
  await press(page.getByRole('button', { name: 'Add password' }))
  const editor = page.getByRole('dialog')
  await editor.getByLabel('Website').fill(site)
  await editor.getByLabel('Username').fill(user)
  await editor.getByRole('textbox', { name: 'Password', exact: true }).fill(password)
  await press(editor.getByRole('button', { name: 'Save' }))
  // The editor has to close before the username is looked for, so the match comes from the saved
  // list.
  await editor.waitFor({ state: 'detached' })
  await page.getByText(user, { exact: true }).waitFor()
}
