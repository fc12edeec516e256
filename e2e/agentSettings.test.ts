/*
 * Installs, updates, signs in and removes agents through the settings, against a registry that
 * `prepare` starts for the journey. The journeys publish new versions to this registry while the
 * app is running, and then check which version the page reports. The first one follows npm agents
 * up to a working thread, the second takes one agent through its whole life.
 */
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { watchTerminalScreen } from './harness/openTerminal.ts'
import { agentCard, openAgentPage, openAgentRegistry, openAgentsOverview } from './steps/agentSettings.ts'
import { picker } from './steps/picker.ts'
import { type AgentRegistry, startAgentRegistry } from './world/agentRegistry.ts'
import type { Place } from './world/place.ts'

/**
 * Assigned in `prepare`, before the journey's own code runs, so that the journey can publish
 * versions later.
 */
let registry: AgentRegistry
const prepare = async (place: Place) => (registry = await startAgentRegistry(place))

journey(
  'installs agents with npm, keeps the old version if an update is broken, and starts a thread',
  { on: ['browser', 'desktop'], prepare },
  async (app) => {
    const { page, press } = app
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    await openAgentRegistry(app)
    for (const [name, version] of [
      ['Qwen', 'v1.0.0'],
      ['Claude', 'Claude adapter v0.5.0'],
    ] as const) {
      // Looks within the agent's card, because other cards can have an 'Install' button, too.
      await press(agentCard(app, name).getByRole('button', { name: 'Install' }))
      await agentCard(app, name).getByText('Installed', { exact: true }).waitFor()
      await agentCard(app, name).getByText(version).waitFor()
      // Waits until the terminal of this installation is gone, so that the next round doesn't
      // mistake it for its own.
      await page.locator('[data-terminal-id]').waitFor({ state: 'detached' })
    }

    // This version's script writes to the error output and fails. The page must show that output,
    // and the `s` flag below lets the pattern reach across line breaks to find it.
    registry.publishQwen('1.1.0', 'echo It is broken. >&2; exit 1')
    await openAgentPage(app, 'Qwen')
    await press(button('Update to v1.1.0'))
    await page.getByText(/Qwen couldn't be updated.*It is broken/s).waitFor()
    // The failed update must have left the earlier version in place.
    await page.getByText('v1.0.0', { exact: true }).waitFor()

    registry.publishQwen('1.1.1')
    await openAgentsOverview(app)
    // The count is 1 because only Qwen has a newer version.
    await press(button('Update all (1)'))
    await page.getByText('Qwen updated to v1.1.1.').waitFor()

    await press(button('Back to app'))
    await app.openDraft('bakery')
    await press(picker(page, 'Model'))
    await page.getByRole('combobox', { name: 'Search models' }).fill('claude')
    // Match the agent's name, too: until the search has filtered the list, it also contains another agent's
    // model of the same name.
    await press(page.getByRole('option', { name: /^Quick.*Claude/ }).first())
    await app.send('files')
    await page.getByText('package.json').first().waitFor()
  },
)

journey(
  'installs an agent from the registry, signs in and out in every way, updates and removes it',
  { on: ['desktop'], prepare },
  async (app) => {
    const { page, press } = app
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    // Ends each way of signing in. Waiting for the notice makes sure that the next way starts
    // signed out.
    async function signOut() {
      await press(button('Sign out'))
      await page.getByText('Sign-in required', { exact: true }).waitFor()
    }
    await openAgentRegistry(app)
    // Finds Scout by words other than its name. The search must leave a single 'Install' button,
    // as Playwright refuses to press one of several.
    await page.getByRole('searchbox', { name: 'Search agents' }).fill('never seen')
    await press(button('Install'))
    await agentCard(app, 'Scout').getByText('Sign-in required').waitFor()
    await openAgentPage(app, 'Scout')

    await press(button('Sign in'))
    await signOut()

    const key = page.getByRole('textbox', { name: 'Key' })
    await key.fill('open-sesame')
    // Enter could come too early as long as the button for saving is disabled.
    await page.getByRole('button', { name: 'Save', disabled: false }).waitFor()
    await page.keyboard.press('Enter')
    await expect.poll(() => key.inputValue()).toBe('***********')
    // Types without selecting anything first. The new key must replace the mask, not be added to
    // it.
    await page.keyboard.type('another')
    expect(await key.inputValue()).toBe('another')
    // Clear the field. Otherwise, the page would ask about the unsaved key before the user can leave it.
    await key.fill('')
    await signOut()

    // Starts watching before the terminal opens, so that its first output isn't missed.
    const { screen } = await watchTerminalScreen(app)
    await press(button('Other ways to sign in'))
    await press(page.getByRole('menuitem', { name: 'Sign in at a terminal' }))
    await expect.poll(screen).toContain('Press Enter to sign in.')
    // The keyboard types into whatever has the focus, so the terminal must have it before Enter is
    // pressed.
    await page.getByLabel('Terminal input').and(page.locator(':focus')).waitFor()
    await page.keyboard.press('Enter')
    await button('Sign out').waitFor()
    await page.locator('[data-terminal-id]').waitFor({ state: 'detached' })

    registry.publishScout('1.1.0')
    await openAgentRegistry(app)
    // The registry has changed while the app was running, so the page has to load it again to
    // offer 1.1.0.
    await press(button('Refresh the registry'))
    await page.getByRole('searchbox', { name: 'Search agents' }).fill('scout')
    await press(button('Update to v1.1.0'))
    await page.getByText('Scout updated to v1.1.0.').waitFor()
    await press(button('Remove'))
    await page
      .getByRole('region', { name: 'Available in the registry' })
      .getByText('Scout', { exact: true })
      .waitFor()
  },
)
