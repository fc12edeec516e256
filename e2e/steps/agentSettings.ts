/*
 * Leads to the settings pages about agents, mostly by way of the overview that lists them in
 * order.
 */
import type { AppWindow } from '../harness/appWindow.ts'
import { goToSetting } from './settings.ts'

export const openAgentsOverview = (app: AppWindow) =>
  goToSetting(app, 'Order of agents', 'agentsGeneral.modelOrder')

export async function openAgentPage(app: AppWindow, name: string): Promise<void> {
  await openAgentsOverview(app)
  await app.press(
    app.page.getByRole('list', { name: 'Order of agents' }).getByRole('button', { name, exact: true }),
  )
  // The list also contains this name, so the wait is for the page's main heading.
  await app.page.getByRole('heading', { name, level: 1 }).waitFor()
}

export const agentCard = ({ page }: AppWindow, name: string) =>
  page.getByRole('listitem', { name, exact: true })

export async function openAgentRegistry(app: AppWindow): Promise<void> {
  const { page, press, windowKind } = app
  // Phones take another route: the shortcut opens the settings, and the registry is reached
  // through the 'Desktop' entry.
  if (windowKind === 'phone') {
    await page.keyboard.press('Control+,')
    await press(page.getByRole('button', { name: /^Desktop/ }))
  } else await openAgentsOverview(app)
  await press(page.getByRole('button', { name: /^Agent registry/ }))
  await page.getByRole('searchbox', { name: 'Search agents' }).waitFor()
}
