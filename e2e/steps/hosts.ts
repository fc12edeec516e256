import type { Locator } from 'playwright-core'
import type { App } from '../harness/withApp.ts'
import { openHosts } from './remoteAccess.ts'

/** Pairs this window with one more host. Returns the host's row in the list of hosts. */
export async function pairWithHost(app: App, link: string): Promise<Locator> {
  const { page, press, windowKind } = app
  const isPhone = windowKind === 'phone'
  await openHosts(app)
  await press(page.getByRole('button', { name: isPhone ? 'Pair a host' : 'Pair with link' }))
  await page.getByRole('textbox', { name: 'Pairing link' }).fill(link)
  await page.keyboard.press('Enter')
  const row = page.getByRole('listitem').filter({ hasText: new URL(link).host })
  await row.waitFor()
  await press(page.getByRole('button', { name: isPhone ? 'Back' : 'Back to app' }))
  return row
}
