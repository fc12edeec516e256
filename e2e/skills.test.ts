/*
 * Follows skills from the settings into a conversation. The first journey switches a skill off and
 * on, imports it for all agents and then picks it in the composer; the second installs one from
 * the marketplace. A switch is found by the action it offers, so seeing 'Turn off' means that the
 * skill is on. The first journey relies on its order, because the composer can offer the skill to
 * the agent only while it is enabled.
 */
import { SCROLLER } from './harness/conversationView.ts'
import { join } from 'node:path'
import { expect } from 'vitest'
import { script } from '../host/testing/driveThread.ts'
import { journey } from './harness/journey.ts'
import { openSkills, skillFile, switchOf, writeSkills } from './steps/extensions.ts'
import { SKILL_SITE } from './world/skillSite.ts'

journey(
  "disables and imports another agent's skill, and lets an agent use it",
  {
    on: ['browser', 'desktop', 'phone'],
    expectedErrors: [/404/],
    // Puts the skill into another agent's folder, where the import dialog later has to find it.
    prepare: (place) =>
      writeSkills(place, {
        '.claude/skills/release-notes/SKILL.md': skillFile('release-notes', 'Writes the release notes.'),
      }),
  },
  async (app) => {
    const { page, press, world } = app
    await app.openDraft('bakery')
    await openSkills(app)
    await press(switchOf(app, 'Turn off release-notes'))
    await press(switchOf(app, 'Turn on release-notes'))
    await switchOf(app, 'Turn off release-notes').waitFor()

    // Turn the skill off as another window would. This window only notices it when its user turns the skill
    // off, too.
    const absolutePath = join(world.home, '.claude/skills/release-notes')
    // Goes to the host directly, so the page's switch still offers 'Turn off' although the skill
    // is already off.
    await world.client.call('setSkillEnabled', { absolutePath, enabled: false })
    // Asks for a state that the host has already reached, which must not fail. Turning the skill
    // on again then shows that page and host agree.
    await press(switchOf(app, 'Turn off release-notes'))
    await press(switchOf(app, 'Turn on release-notes'))
    await switchOf(app, 'Turn off release-notes').waitFor()

    await press(page.getByRole('button', { name: 'Import from other agents' }))
    const dialog = page.getByRole('dialog', { name: 'Import skills' })
    await press(dialog.getByText('Select all'))
    await press(dialog.getByRole('button', { name: 'Import', exact: true }))
    // The list behind the dialog is checked only after the dialog has gone, so its own
    // 'release-notes' entry can't be mistaken for the imported one.
    await dialog.waitFor({ state: 'detached' })
    await page
      .getByRole('region', { name: 'Shared by all agents' })
      .getByText('release-notes')
      .first()
      .waitFor()

    await press(page.getByRole('button', { name: /^Back/ }).first())
    // On a phone, the composer has to be opened again. On other devices, it was only covered by the settings.
    if (app.windowKind === 'phone') await app.openDraft('bakery')
    await app.enterComposer()
    // An agent adds a skill while the composer is open.
    writeSkills(world, { '.agents/skills/opening-hours/SKILL.md': skillFile('opening-hours', 'Tells them.') })
    // The skill was written a moment ago, so finding it proves that the open composer picks up new
    // files.
    await page.keyboard.type('/opening')
    await page.getByRole('option', { name: /opening-hours/ }).waitFor()
    // Selects the typed text, so that '/release' replaces '/opening' instead of following it.
    await page.keyboard.press('Control+A')
    await page.keyboard.type('/release')
    await press(page.getByRole('option', { name: /release-notes/ }))
    // Starts a new line without sending, which keeps the script apart from the chosen skill.
    await page.keyboard.press('Shift+Enter')
    await page.keyboard.type(script({ echo: true }))
    await press(page.getByRole('button', { name: 'Send', exact: true }))
    // Read afresh at each poll. In the pattern below, `[^]*` also matches line breaks, so the file
    // may be named several lines after the instruction.
    const timeline = () => page.locator(SCROLLER).innerText()
    // The agent may not know the skill, so it also gets the skill's file.
    await expect.poll(timeline).toMatch(/Use the release-notes skill[^]*SKILL\.md/)
  },
)

journey(
  'finds a skill on the marketplace and installs it',
  { on: ['browser', 'desktop', 'phone'], env: SKILL_SITE },
  async (app) => {
    const { page, press } = app
    await openSkills(app)
    await press(page.getByRole('button', { name: 'Browse marketplace' }))
    const dialog = page.getByRole('dialog')
    await dialog.getByRole('searchbox').fill('review')
    // Without `exact`, this name would also match the 'Installed' button that replaces it.
    await press(dialog.getByRole('button', { name: 'Install', exact: true }))
    await dialog.getByRole('button', { name: 'Installed' }).waitFor()
    await page.keyboard.press('Escape')
    // The switch offers 'Turn off', so the new skill arrives enabled.
    await switchOf(app, 'Turn off review-tables').waitFor()
  },
)
