import type { App } from '../harness/withApp.ts'
import { openSettingsPage } from './remoteAccess.ts'

/** Pairs this window with one more host, through the settings. */
export async function pairWithHost(app: Pick<App, 'page' | 'press'>, link: string): Promise<void> {
  const { page, press } = app
  await openSettingsPage(app, 'Hosts')
  await press(page.getByRole('button', { name: 'Pair with link' }))
  await page.getByRole('textbox', { name: 'Pairing link' }).fill(link)
  await press(page.getByRole('button', { name: 'Connect', exact: true }))
  await page.getByText(new URL(link).host).waitFor()
  await press(page.getByRole('button', { name: 'Back to app' }))
}
