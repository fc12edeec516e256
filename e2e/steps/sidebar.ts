/*
 * Finds threads in the sidebar, reads their titles in the order shown, and changes how the list is
 * arranged.
 */
import type { AppWindow } from '../harness/appWindow.ts'

export const threadRow = ({ page }: AppWindow, { title }: { title: string }) =>
  page.getByRole('navigation', { name: 'Threads' }).getByRole('button', { name: title, exact: true })

export const listedTitles = ({ page }: AppWindow) =>
  page.locator('[data-sidebar-thread] .sidebar-row__label').allTextContents()

/** Chooses an order or a layout for the list of threads. */
export async function chooseListView({ page, press }: AppWindow, name: string): Promise<void> {
  await press(page.getByRole('button', { name: 'Thread list view' }))
  await press(page.getByRole('menuitemradio', { name }))
  // The menu must be gone before a test reads the list or presses something else.
  await page.getByRole('menu').waitFor({ state: 'detached' })
}
