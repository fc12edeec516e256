/*
 * Pairs two phones with a desktop host, one with full control and one that may only watch, and
 * later revokes both. The order matters: each phone scans a code made for the access chosen just
 * before, and leaves content on the device whose removal is checked after revoking. One phone then
 * pairs again to find its draft, and finally the host is closed to other devices. A helper
 * searches the browser databases of a phone for leftover text.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { letDevicesIn, scanPairingCode } from './steps/remoteAccess.ts'

journey(
  'lets one phone answer an agent and another only watch, and then revokes their access',
  {
    on: ['desktop'],
    // The host refuses requests, because one of the phones may only read, and both lose their access.
    expectedErrors: [/401|403|WebSocket|ERR_/],
  },
  async (app) => {
    const { page, press, world } = app
    await letDevicesIn(app)
    const address = page.getByRole('textbox', { name: 'Public address' })
    // Remember the working address, because the pairing links below are built from it.
    const known = await address.inputValue()
    const complaint = page.getByText("This isn't a valid address.")
    await address.fill('http://lan.test')
    await page.keyboard.press('Enter')
    await complaint.waitFor()
    await address.fill(known)
    await page.keyboard.press('Enter')
    await complaint.waitFor({ state: 'detached' })
    const link = await scanPairingCode(app)
    expect(new URL(link).hostname).toBe('lan.test')
    const phone = await app.openAnother('phone', link)
    // Returns only when the agent waits for an approval, so the phone finds the question already
    // there.
    const question = await world.addThread({
      title: 'Opening hours',
      prompt: 'edit docs/hours.md',
      until: 'needs_approval',
    })
    await phone.openThread(question)
    await phone.press(phone.page.getByRole('button', { name: /^Allow/ }).first())
    await world.waitForThread(question, ({ status }) => status === 'finished')
    // This text is never sent. It must still be there when the phone has lost its access and been
    // paired again.
    await (await phone.enterComposer()).fill('Open on Sundays, too')

    await press(page.getByRole('tab', { name: 'View only' }))
    await page.getByText('Read threads and terminals, change nothing.').waitFor()
    const watcher = await app.openAnother('phone', await scanPairingCode(app))
    await watcher.openThread(world.threads.finished)
    await watcher.page.getByText('That was the tour.').waitFor()
    await expect
      .poll(() => watcher.page.getByRole('button', { name: 'Send' }).getAttribute('aria-description'))
      .toBe('This device has view-only access.')

    await press(page.getByText('Paired devices').first())
    const devices = page.getByRole('listitem').filter({ hasText: 'Last seen' })
    await expect.poll(() => devices.count()).toBe(2)
    // The first entry is revoked each time, so the list must show the watcher, which was paired
    // last, on top. Once it is gone, the other phone moves up to first place.
    for (const { page: lost } of [watcher, phone]) {
      await press(devices.first().getByRole('button', { name: /^Revoke/ }))
      await lost.getByText(/no longer recognises this device/).waitFor()
      // Both patterns match content of threads that the phones have opened. The unsent draft
      // matches neither, so it may stay.
      await expect.poll(() => keptAbout(lost, /That was the tour|docs\/hours/)).toEqual([])
    }
    await press(page.getByRole('tab', { name: 'Full control' }))
    const wayBack = await scanPairingCode(app)
    // Leave the page first. Otherwise, only the part of the address after the `#` would change, and the
    // browser would not load the page again.
    await phone.page.goto('about:blank')
    await phone.page.goto(wayBack)
    await phone.openThread(question)
    await phone.page.getByText('Open on Sundays, too').waitFor()
    await press(page.locator('.settings-page__header [data-slot=switch-control]'))
    await page.getByText('Only this computer can reach this host.').waitFor()
    await phone.page.getByText("The host can't be reached.").first().waitFor()
  },
)

/** Returns the places in the page's databases that still contain matching text. */
const keptAbout = (page: Page, text: RegExp) =>
  page.evaluate(async (wanted) => {
    // Turns the events of a database request into a promise. The handlers are set in the same turn
    // as the request is made, so no event is missed.
    const answer = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result)
        request.onerror = () => reject(request.error)
      })
    const found: string[] = []
    for (const { name } of await indexedDB.databases()) {
      // Without a version number, this opens the database as it is and doesn't upgrade it.
      const database = await answer(indexedDB.open(name!))
      for (const store of database.objectStoreNames) {
        const records = await answer(database.transaction(store).objectStore(store).getAll())
        // Searching the records as JSON finds text at any depth. The pattern must not have the `g`
        // flag, with which `test` would start from where its last match ended.
        if (wanted.test(JSON.stringify(records))) found.push(`${name}/${store}`)
      }
      // An open connection would block the app from deleting or upgrading this database.
      database.close()
    }
    return found
  }, text)
