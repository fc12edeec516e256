/*
 * Pairs a browser or phone with view-only scopes, then walks through a thread, its changes and the
 * settings. Controls that change something on the host must be missing or disabled there, while a
 * choice such as the language stays usable. The route that swaps the scopes has to be in place
 * before the pairing link is opened, because the token is requested from there.
 */
import { expect } from 'vitest'
import { SCOPE_PRESETS } from '../renderer/contracts/wire/scopes.ts'
import { journey } from './harness/journey.ts'
import { goToSetting, settingRow } from './steps/settings.ts'

journey(
  "a device that may only watch sees everything, but can't use controls that change something",
  // The window asks the host to watch folders, which this device isn't allowed to request.
  { on: ['browser', 'phone'], unpaired: true, live: true, expectedErrors: [/status of 403/] },
  async (app) => {
    const { page, world } = app
    // Pair with the permissions of a link that only allows watching.
    await page.route('**/oauth/token', (route) => {
      const body = route.request().postDataJSON() as { grantType: string }
      // For other grant types this is `false`, and spreading `false` adds nothing, so those
      // requests keep their own fields.
      const scopes = body.grantType === 'pairing-token' && { scopes: SCOPE_PRESETS.viewer }
      return route.continue({ postData: JSON.stringify({ ...body, ...scopes }) })
    })
    await page.goto(await app.pairingLink())
    await app.openThread(world.threads.needsApproval!)
    const allow = page.getByRole('button', { name: 'Allow' })
    await allow.waitFor()
    expect(await allow.isEnabled()).toBe(false)
    await page.getByText('This device has view-only access.').first().waitFor()
    expect(
      await page.getByRole('button', { name: /^(Mark as done|Revert to here|Fork from here)$/ }).count(),
    ).toBe(0)
    await app.press(
      page
        .getByRole('button', { name: /^Review changes/ })
        .filter({ visible: true })
        .first(),
    )
    await page.getByText('products.ts').first().waitFor()
    // The `\b` accepts longer names such as `Commit all`, but not `Committed`.
    const changing = page.getByRole('button', {
      name: /^(New thread|Add project|Push|Commit|Stage|Unstage|Discard|Archive)\b/,
    })
    // Disabled buttons with these names may be present, so only the enabled ones are counted.
    expect(await changing.and(page.locator(':enabled')).count()).toBe(0)

    await goToSetting(app, 'Archive done threads after', 'threads.autoArchiveDoneAfter')
    const days = settingRow(app, 'threads.autoArchiveDoneAfter').locator('input')
    expect(await days.isDisabled()).toBe(true)
    await goToSetting(app, 'Language', 'general.language')
    expect(await settingRow(app, 'general.language').getByRole('button').isEnabled()).toBe(true)
  },
)
