/*
 * Checks through the page how a crew is created, saved, changed and put to work, and what the
 * settings show while the host is down. The first journey is one long chain in a single thread:
 * the crew saved at the start is the one that later steps change, revert and delegate to, so its
 * steps can't be reordered.
 */
import { SCROLLER } from './harness/conversationView.ts'
import { expect } from 'vitest'
import type { Crew } from '../renderer/contracts/records/threads/threadConfig.ts'
import { journey } from './harness/journey.ts'
import { BAKERS, pick } from './steps/crews.ts'
import { openCrews, openPlugins } from './steps/extensions.ts'
import { picker } from './steps/picker.ts'

journey(
  'creates a crew, lets its lead delegate a task to a helper, and stops that task',
  { on: ['desktop', 'browser', 'phone'] },
  async (app) => {
    const { page, press, world } = app
    // Reads the whole conversation, including earlier answers. Patterns for a later answer must
    // therefore not match an earlier one.
    const timeline = () => page.locator(SCROLLER).innerText()
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    const roster = page.getByRole('group', { name: 'Lead' })
    async function closeRoster() {
      await page.keyboard.press('Escape')
      // On a busy machine, an earlier menu may still be closing and handle this key, so press it again.
      const isGone = roster.waitFor({ state: 'detached', timeout: 5000 })
      await isGone.catch(() => page.keyboard.press('Escape'))
      // This wait has no catch, so a roster that ignores both keys fails the journey.
      await roster.waitFor({ state: 'detached' })
    }

    await app.openDraft('bakery')
    await app.enterComposer()
    await pick(app, 'Model', /^New crew/)
    await pick(app, 'Model for Lead', /^Quick/)
    await pick(app, 'Effort for Sidekick', /High/)
    await press(button('Edit Sidekick'))
    const roleName = page.getByRole('textbox', { name: 'Role name' })
    // Empty the field first, or the new name would be mixed with the old one.
    await roleName.fill('')
    await roleName.pressSequentially('Night baker')
    await press(button('Save as a crew'))
    await page.keyboard.type('Bakers')
    await page.keyboard.press('Enter')
    // Ask the host rather than the page, to prove that the crew is stored. Other fields are
    // ignored, but the arrays must have exactly one crew and one role.
    await expect
      .poll(
        async () => (await world.client.get<{ settings: { crews: Crew[] } }>('/api/settings')).settings.crews,
      )
      .toMatchObject([{ name: 'Bakers', lead: { model: 'quick' }, roles: [{ label: 'Night baker' }] }])
    await closeRoster()

    // The other agent of the crew reports its settings, and the lead agent repeats them.
    await app.send('delegate settings')
    // The effort "high" was picked above. No model was picked for this role, so "steady" is the
    // one it had from the start.
    await expect.poll(timeline).toMatch(/Night baker reports[^]*steady[^]*high/i)

    await app.enterComposer()
    await press(picker(page, 'Crew'))
    await pick(app, 'Effort for Night baker', /Low/)
    await pick(app, 'Effort for Lead', /High/)
    // One changed effort for the helper and one for the lead make two marks.
    await expect
      .poll(() =>
        page
          .getByRole('dialog')
          .getByRole('img', { name: /^Differs/ })
          .count(),
      )
      .toBe(2)
    await press(button('Revert to Bakers'))
    await expect.poll(() => page.getByRole('img', { name: /^Differs/ }).count()).toBe(0)
    // Change the model only after reverting, so that it is the sole difference from the saved
    // crew.
    await pick(app, 'Model for Night baker', /^Quick/)
    await closeRoster()
    await app.send('delegate settings')
    // The "steady" of the earlier report must be followed by a new report with "quick".
    await expect.poll(timeline).toMatch(/steady[^]*Night baker reports[^]*quick/i)

    await app.send('delegate slow 600')
    // The task must be running before it can be stopped.
    await page.getByRole('button', { name: /^Open crew.*slow 600/s }).waitFor()
    // In a desktop window, stop only the helper. Elsewhere, use the general stop button. Both ways
    // must end in a cancelled task.
    if (app.windowKind === 'desktop') {
      await press(page.locator('[data-compose-dock]').getByRole('button', { name: /agents/i }))
      await press(button('Stop Night baker'))
      await expect.poll(timeline).toContain('Night baker did not finish.')
    } else await press(button('Stop'))
    await expect.poll(timeline).toMatch(/cancelled/i)
  },
)

journey(
  'shows that the host is unreachable, not that there are no crews or plugins',
  { on: ['browser'], settings: { crews: [BAKERS] }, expectedErrors: [/ERR_|WebSocket connection/] },
  async (app) => {
    const { page, press } = app
    await openPlugins(app)
    await openCrews(app)
    const crew = page.getByRole('button', { name: 'Edit Bakers' })
    await crew.waitFor()
    await app.restartHost(async () => {
      await page.getByText("This machine's settings aren't available.").waitFor()
      await press(page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Plugins' }))
      await page.getByText("The host can't be reached.").waitFor()
      // Count without polling: the message about the host is already shown, so the empty state
      // must not be there beside it.
      expect(await page.getByText('No plugins yet').count()).toBe(0)
      await press(page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Crews' }))
    })
    // The page with the crews was opened during the outage, and must fill itself once the host is
    // back.
    await crew.waitFor()
  },
)
