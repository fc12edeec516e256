import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect } from 'vitest'
import { startConversation } from '../host/testing/startConversation.ts'
import { startOllamaStandIn } from '../host/testing/startOllamaStandIn.ts'
import type { SharedSettings } from '../renderer/contracts/settings/sharedSettings.ts'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'
import { installAs, openAddProfile, redirectOllama } from './steps/agentPanels.ts'
import { openAgentPage } from './steps/agentSettings.ts'
import { addOnScreenKeyboard, keyboardOn } from './steps/onScreenKeyboard.ts'
import type { Place } from './world/place.ts'
import { scripted } from './world/world.ts'

/**
 * The server has to run before a journey starts, because `prepare` passes on its address.
 */
const ollama = await startOllamaStandIn()
afterAll(() => ollama.close())

/**
 * Set again by each `prepare`, so it belongs to the place that was prepared last. Journeys that
 * ran side by side would overwrite it.
 */
let secretsFile: string
function prepare(place: Place) {
  secretsFile = join(place.dataDir, 'secrets.json')
  installAs(place, 'claude-agent-acp')
  redirectOllama(place, ollama.address)
}

/**
 * Starts the conversation through the client, not through the page, and has the scripted agent
 * print the named variables. A variable that isn't set is left out of the answer. The kind
 * 'claude:work' stands for the profile 'work' of the agent 'claude'.
 */
async function variablesOf({ world }: App, agentKind: string, variables: string[]) {
  const { id: projectId } = await world.addProject(world.projects.bakery.path)
  const start = { projectId, agentKind, config: { model: 'quick' } }
  const conversation = await startConversation(world.client, {
    ...start,
    prompt: scripted('Tell', { variables }),
  })
  // The last line is the agent's complete answer only when the conversation has finished.
  await conversation.until('finished')
  return (await conversation.lines()).at(-1)
}

journey(
  "passes a profile's secret only to its own agent, and never shows it again",
  { on: ['desktop', 'phone'], prepare },
  async (app) => {
    const { page, press } = app
    // By default, Playwright also accepts a part of the name. Without `exact`, 'Remove' would
    // match 'Remove Office' as well.
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    await openAddProfile(app, 'Claude', 'Work')
    await press(button('Create profile'))
    await press(button('Add variable'))
    await page.getByLabel('Variable name').fill('OLD_TOKEN')
    await page.getByLabel('Value of OLD_TOKEN').fill('hush-hush')
    await press(button('Save'))
    await page.getByText('Saved Work.').waitFor()
    // Once saved, the field holds a mask, so the page can't show the secret again.
    expect(await page.getByLabel('Value of OLD_TOKEN').inputValue()).toBe('***********')

    // Renames the variable while its field still shows the mask. The stored secret must move to
    // the new name, and the mask must not be saved as the value.
    await page.getByLabel('Variable name').fill('NEW_TOKEN')
    await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Office')
    await page.keyboard.press('Enter')
    await page.getByText('Saved Office.').waitFor()
    // The profile is now called Office, but agents still find it as 'claude:work'. The old
    // variable is requested too, and must be missing from the answer.
    expect(await variablesOf(app, 'claude:work', ['OLD_TOKEN', 'NEW_TOKEN'])).toContain(
      '{"NEW_TOKEN":"hush-hush"}',
    )
    expect(await page.evaluate(() => JSON.stringify([localStorage, sessionStorage]))).not.toContain('hush')

    // Makes the profile the one that writes titles, so that its removal has a consequence to warn
    // about.
    await app.world.client.post('/api/settings', { titleGenProvider: 'claude:work' })
    await app.reload()
    // 'office' differs from the existing 'Office' just by its case, and must count as the same
    // name.
    await openAddProfile(app, 'Claude', 'office')
    await press(button('Create profile'))
    await page.getByText('Another profile has this name.').waitFor()
    await press(button('Cancel'))
    await press(button('Remove Office'))
    await page.getByText('such as writing titles').waitFor()
    await press(button('Remove'))
    await page.getByText('No profiles yet.').waitFor()
    // Removing the profile must also delete its secret from the disk. The file may be written
    // after the page has changed, hence the poll.
    await expect.poll(() => readFileSync(secretsFile, 'utf8')).toBe('{}')
  },
)

journey(
  "stores a service's models and address only when its preset is saved",
  { on: ['desktop', 'phone'], prepare },
  async (app) => {
    const { page, press, world } = app
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    // Reads both places that a preset changes: the profile itself and the list of hidden models.
    const stored = async () => [
      await world.client.get('/api/settings/agent-profiles'),
      (await world.client.get<{ settings: SharedSettings }>('/api/settings')).settings.hiddenModels,
    ]
    await openAddProfile(app, 'Claude', 'Work')
    await press(button('Create profile'))
    await press(button('Presets'))
    // Taken after the profile was created, so a difference can come only from the preset.
    const before = await stored()
    await press(page.getByRole('menuitem', { name: 'DeepSeek' }))
    // `nth` counts from zero, so this waits for a second model field. By then the preset has
    // filled in the form, and there is something to discard.
    await page.getByLabel('Model ID').nth(1).waitFor()
    await page.keyboard.press('Escape')
    await press(button('Discard'))
    expect(await stored()).toEqual(before)

    await openAgentPage(app, 'Claude')
    // Matches 'Work' alone or followed by a space and further text, but not a longer word that
    // begins with it.
    await press(page.getByRole('button', { name: /^Work( |$)/ }).first())
    await press(button('Presets'))
    await press(page.getByRole('menuitem', { name: 'Kimi' }))
    await press(button('Save'))
    await page.getByText('Saved Work.').waitFor()
    // The preset brings one model of its own. The agent's usual models, 'steady' and 'quick', are
    // therefore hidden for this profile.
    expect(await stored()).toMatchObject([
      { profiles: { work: { config: { models: [{ id: 'kimi-for-coding' }] } } } },
      { 'claude:work': ['steady', 'quick'] },
    ])
  },
)

journey(
  "keeps a profile's fields visible above the on-screen keyboard",
  { on: ['tablet', 'phone'], prepare },
  async (app) => {
    const { page, press } = app
    await addOnScreenKeyboard(page)
    await openAddProfile(app, 'Claude', 'Work')
    await press(page.getByRole('button', { name: 'Create profile' }))
    await press(page.getByRole('button', { name: 'Add variable' }))
    const field = page.getByLabel('Variable name')
    await press(field)
    await keyboardOn(page).waitFor()
    // Runs in the page. The visual viewport is the part that the keyboard leaves free. If it is
    // 500 pixels high, a field whose bottom edge is at 480 passes and one at 520 doesn't.
    const isAboveKeyboard = (element: Element) =>
      element.getBoundingClientRect().bottom <= window.visualViewport!.height
    await expect.poll(() => field.evaluate(isAboveKeyboard)).toBe(true)
  },
)

journey(
  'keeps what is typed into a profile while its host is away',
  { on: ['phone'], prepare, expectedErrors: [/ERR_|WebSocket/] },
  async (app) => {
    const { page, press } = app
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    await openAddProfile(app, 'Claude', 'Work')
    await press(button('Create profile'))
    await press(button('Add variable'))
    await page.getByLabel('Variable name').fill('REGION')
    await page.getByLabel('Value of REGION').fill('north')
    // Waits for the offline notice while the host is away, so the page has noticed the
    // interruption before the host returns.
    await app.restartHost(() => page.getByText(/ is offline\.$/).waitFor())
    // The switch is enabled again once the page can reach the host. Saving earlier could fail for
    // a reason that this journey doesn't test.
    await page.getByRole('switch', { name: 'Chrome integration', disabled: false }).waitFor()
    await press(button('Save'))
    await page.getByText('Saved Work.').waitFor()
    // Shows that the text typed before the interruption was saved and reaches the agent.
    expect(await variablesOf(app, 'claude:work', ['REGION'])).toContain('{"REGION":"north"}')
  },
)

journey(
  'downloads a local model and gives it a context length',
  { on: ['browser', 'desktop', 'phone'], prepare },
  async (app) => {
    const { page, press } = app
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    await openAddProfile(app, 'Claude', 'Near')
    await press(page.getByRole('radio', { name: 'Ollama' }))
    await press(button('Add a local model'))
    const tag = page.getByRole('combobox', { name: 'Model to download' })
    // A tag can't contain a semicolon or a space, so it must be refused before a download starts.
    await tag.fill('a; id')
    await page.getByText('Invalid Ollama model tag.').waitFor()

    await tag.fill('endless:1b')
    await press(button('Download'))
    // The download must be under way before it is stopped.
    await page.getByText('40%').waitFor()
    await page.keyboard.press('Escape')
    await press(button('Stop'))
    // Asks the server, because a download that has vanished from the page could still be running
    // there.
    await expect.poll(ollama.runningDownloads).toBe(0)

    await tag.fill('fresh:1b')
    await press(button('Try again'))
    await page.getByText('fresh:1b is ready.').waitFor()
    await press(button('Use model'))
    // The length becomes part of the model's name: 'fresh:1b' with 32768 turns into a variant that
    // ends in 'ctx32768'. That is the name that the agent gets.
    await page.getByLabel('Context length').fill('32768')
    await press(button('Create profile'))
    await page.getByRole('heading', { name: 'Local model', exact: true }).waitFor()
    expect(await variablesOf(app, 'claude:near', ['ANTHROPIC_MODEL'])).toContain(
      '"fresh:1b-quorvane-ctx32768"',
    )

    // An empty field means no length of its own, so the agent must get the plain tag again.
    await page.getByLabel('Context length').fill('')
    await page.keyboard.press('Enter')
    await page.getByText('Context length saved.').waitFor()
    expect(await variablesOf(app, 'claude:near', ['ANTHROPIC_MODEL'])).toContain('"fresh:1b"')
  },
)
