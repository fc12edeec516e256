import { expect } from 'vitest'
import { driveThread } from '../host/testing/driveThread.ts'
import { startTestHost } from '../host/testing/startTestHost.ts'
import { journey } from './harness/journey.ts'
import { openSettingsPage } from './steps/remoteAccess.ts'

journey(
  'shows two hosts in one window, works while one is offline, and forgets a removed host',
  { on: ['browser', 'desktop'], expectedErrors: [/ERR_|WebSocket connection|409.*\/send/] },
  async (app) => {
    const { page, press } = app
    const other = await app.startOtherHost()
    const tax = await other.world.addThread({ title: 'Count the flour', prompt: 'Hello' })
    await openSettingsPage(app, 'Hosts')
    await press(page.getByRole('button', { name: 'Pair with link' }))
    await page.getByRole('textbox', { name: 'Pairing link' }).fill(await other.pairingLink())
    await page.keyboard.press('Enter')
    const row = page.getByRole('listitem').filter({ hasText: new URL(other.address).host })
    await press(row.getByRole('button', { name: 'Actions' }))
    await press(page.getByRole('menuitem', { name: 'Rename' }))
    await page.getByRole('textbox', { name: 'Name' }).fill('Attic')
    await page.keyboard.press('Enter')

    if (app.windowKind === 'browser') {
      // The chosen machine must survive a reload, which phones do whenever the user was away for a while.
      await press(page.getByRole('button', { name: 'Skills', exact: true }).last())
      await press(page.getByRole('button', { name: /Machine:/ }))
      await press(page.getByRole('option', { name: 'Attic' }))
      await app.reload()
      await openSettingsPage(app, 'Skills')
      await page.getByRole('button', { name: /Machine: Attic/ }).waitFor()
    }
    await press(page.getByRole('button', { name: 'Back to app' }))
    await app.openThread(tax)
    await app.send('And the sugar?')
    await expect
      .poll(async () => JSON.stringify(await other.world.client.get(`/api/threads/${tax.id}/history`)))
      .toContain('sugar')
    await app.openThread(app.world.threads.finished)
    await other.end()
    await app.send('Still there?')
    await page.getByText('Still there?').last().waitFor()

    await openSettingsPage(app, 'Hosts')
    await row.getByText('Offline').waitFor()
    await press(row.getByRole('button', { name: 'Actions' }))
    await press(page.getByRole('menuitem', { name: 'Remove' }))
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }))
    await row.waitFor({ state: 'detached' })
    await press(page.getByRole('button', { name: 'Back to app' }))
    await page.getByText(tax.title, { exact: true }).first().waitFor({ state: 'detached' })
    const { host } = new URL(other.address)
    await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).not.toContain(host)
    await app.reload()
    expect(await page.getByText(tax.title, { exact: true }).count()).toBe(0)
  },
)

journey(
  'receives events from a host on the local network with a self-signed certificate',
  { on: ['desktop'], expectedErrors: [/ERR_|WebSocket connection/] },
  async (app) => {
    const { page, press } = app
    const other = await startTestHost()
    try {
      const access = (await other.callAsWindow('setRemoteAccessEnabled', { enabled: true })) as {
        pairingUrl: string
      }
      await openSettingsPage(app, 'Hosts')
      await press(page.getByRole('button', { name: 'Pair with link' }))
      await page.getByRole('textbox', { name: 'Pairing link' }).fill(access.pairingUrl)
      await page.keyboard.press('Enter')
      await page
        .getByRole('listitem')
        .filter({ hasText: new URL(access.pairingUrl).host })
        .waitFor()
      await press(page.getByRole('button', { name: 'Back to app' }))
      // Start a thread on the other host. The window can only learn of it through an event.
      await driveThread(other.client, 'Hello', { title: 'News from the attic' })
      await page.getByText('News from the attic', { exact: true }).first().waitFor()
    } finally {
      await other.stop()
    }
  },
)
