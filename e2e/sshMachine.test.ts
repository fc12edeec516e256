/*
 * Connects the desktop app to an SSH machine that the test itself can cut off, reopen and give a
 * new host key. The first journey adds the machine as a host, lets an agent work through a lost
 * connection, replaces an earlier host and then meets a changed key. The second creates an
 * environment and must accept the host key before it can connect and pair. Both change the machine
 * step by step, so each check depends on the state left by the steps before it.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { SLOWEST_START_MS } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'
import { hoverAndClick } from './steps/hoverUntil.ts'
import { picker } from './steps/picker.ts'
import { openSettingsPage } from './steps/remoteAccess.ts'
import { hasSshServer, type SshMachine, withSshMachine } from './world/sshMachine.ts'
import { scripted } from './world/world.ts'

const journeys = hasSshServer ? journey : (name: string) => it.skip(`${name}: sshd is not installed`)
/**
 * The journeys break connections on purpose, so errors that match this pattern are expected.
 * `50[0-9]` covers 500 to 509.
 */
const LOST = [/ERR_|WebSocket|Failed to (load|fetch)|409|50[0-9]/]

/**
 * Fills in the form for a new SSH host and returns once the machine is listed.
 */
async function addMachine(app: App, machine: SshMachine): Promise<void> {
  const { page, press } = app
  await openSettingsPage(app, 'Hosts')
  await press(page.getByRole('button', { name: 'SSH' }))
  await page.getByLabel('Name', { exact: true }).fill('Oven')
  await page.getByLabel('Machine', { exact: true }).fill(machine.target)
  await page.getByLabel('Port', { exact: true }).fill(String(machine.port))
  await press(page.getByRole('button', { name: 'Identity file' }))
  await page.getByLabel('Path of the identity file').fill(machine.identityFile)
  await press(page.getByRole('button', { name: 'Connect', exact: true }))
  // Text typed into a field doesn't count for `getByText`, so this waits for the name outside the
  // form. The long timeout allows for the first start on the machine.
  await page.getByText('Oven').waitFor({ timeout: SLOWEST_START_MS })
}

journeys(
  'adds a machine over SSH, and its agent keeps working while the connection is lost',
  { on: ['desktop'], expectedErrors: LOST },
  (app) =>
    withSshMachine(async (machine) => {
      const { page, press } = app
      const folder = join(machine.home, 'far-bakery')
      // The machine's home is a local folder, so the project can be created directly. It has to
      // exist before the folder chooser lists it.
      mkdirSync(folder)
      writeFileSync(join(folder, 'README.md'), '# Far bakery')
      await addMachine(app, machine)

      await press(page.getByRole('button', { name: /Oven/ }))
      await press(page.getByRole('button', { name: 'Add folder' }))
      await press(page.getByText('Choose a folder…'))
      await press(page.getByRole('button', { name: 'far-bakery' }))
      await press(page.getByRole('button', { name: 'Use this folder' }))
      await press(page.getByRole('button', { name: 'Add', exact: true }))
      await page.getByRole('dialog').getByText('far-bakery').first().waitFor()
      await page.keyboard.press('Escape')
      await press(page.getByRole('button', { name: 'Back to app' }))

      const newThread = page.getByRole('button', { name: 'New thread in far-bakery' })
      // The button is reached by hovering over the project's name first.
      await hoverAndClick(page.getByText('far-bakery').first(), newThread)
      await press(picker(page, 'Model'))
      await press(page.getByRole('option', { name: /^Quick practice/ }))
      // The wait between the two sentences leaves time to cut the connection while the agent is
      // still working.
      const steps = [{ say: 'Oven is hot.' }, { wait: 6000 }, { say: 'The bread is done.' }]
      await app.send(scripted('Bake', ...steps))
      await press(page.getByRole('alertdialog').getByRole('button', { name: 'Trust', exact: true }))
      // The exact match holds only while the second sentence is absent, so the connection is cut
      // in the middle of the answer.
      await page.getByText('Oven is hot.', { exact: true }).waitFor()
      await machine.disconnect()
      await page.getByText("The host can't be reached.").first().waitFor()
      await machine.listen()
      // Nobody pressed a button to reconnect. The exact text also proves that the first sentence
      // was neither lost nor repeated, as the two are joined without a space.
      await page.getByText('Oven is hot.The bread is done.', { exact: true }).waitFor()

      // Puts an earlier host on the machine, so that the dialog has an update to offer.
      await machine.startEarlierHost()
      await openSettingsPage(app, 'Hosts')
      await press(page.getByRole('button', { name: /Oven/ }))
      const dialog = page.getByRole('dialog')
      await press(dialog.getByRole('button', { name: 'Reconnect' }))
      await press(dialog.getByRole('button', { name: /^Install / }))
      await press(page.getByRole('alertdialog').getByRole('button', { name: 'Install and restart' }))
      // Detached on `first()` means that no match is left, so the earlier version has disappeared
      // from the whole dialog.
      await dialog.getByText('0.0.9').first().waitFor({ state: 'detached' })
      await dialog.getByText('Online').first().waitFor()

      await machine.disconnect()
      // The machine comes back at the same address with another key, which has to be reported
      // instead of accepted silently.
      await machine.listen({ newKey: true })
      await press(dialog.getByRole('button', { name: 'Reconnect' }))
      await page
        .getByText(/has a different host key than before/)
        .first()
        .waitFor()
    }),
)

journeys(
  'connects to an SSH machine as an environment only after the user has accepted its host key',
  { on: ['desktop'], expectedErrors: LOST },
  (app) =>
    withSshMachine(async (machine) => {
      const { page, press } = app
      await openSettingsPage(app, 'Remote access')
      await press(page.getByRole('button', { name: 'Add environment' }))
      const section = page.getByRole('region', { name: 'Environments' })
      await section.getByLabel('Name', { exact: true }).fill('Cellar')
      // A whole command is not a valid target. The message must appear, and the form must stay
      // open for the correction below, which doesn't enter the name again.
      await section.getByLabel('Target', { exact: true }).fill(`ssh ${machine.target}`)
      await press(section.getByRole('button', { name: 'Create' }))
      await section.getByText('Enter an SSH host, alias, or user@host.').waitFor()
      await section.getByLabel('Target', { exact: true }).fill(machine.target)
      await section.getByLabel('Port', { exact: true }).fill(String(machine.port))
      await section.getByLabel('Credential', { exact: true }).fill(machine.identityFile)
      await press(section.getByRole('button', { name: 'Create' }))
      await press(section.getByText('Cellar'))

      // Pressed too early on purpose: connecting must be refused until the key has been accepted.
      // The same button succeeds further down.
      await press(section.getByRole('button', { name: 'Connect', exact: true }))
      await page.getByText('Check and accept the host key of this machine first.').waitFor()
      await press(section.getByRole('button', { name: 'Check fingerprint' }))
      await section.getByText(/^SHA256:/).waitFor()
      await press(section.getByRole('button', { name: 'Accept fingerprint' }))
      // Waits until the key is pinned, because a faster second attempt could still meet the
      // refusal.
      await section.getByText('Pinned').waitFor()
      await press(section.getByRole('button', { name: 'Connect', exact: true }))
      await section.getByText('Connected', { exact: true }).waitFor({ timeout: SLOWEST_START_MS })
      await press(section.getByRole('button', { name: 'Pair this device' }))
      await page.getByText(/^Paired with /).waitFor({ timeout: SLOWEST_START_MS })
      await page.getByRole('button', { name: 'Pair this device' }).waitFor({ state: 'detached' })

      // An accessible name can come from a label that isn't displayed, so the filter keeps a
      // button that really shows the word.
      await press(page.getByRole('button', { name: 'Hosts', exact: true }).filter({ hasText: 'Hosts' }))
      await page.getByText('Environment', { exact: true }).waitFor()
      await press(page.getByText('Environment', { exact: true }))
      const dialog = page.getByRole('dialog')
      await dialog.getByText('Online').first().waitFor()
      // `count` doesn't wait, so the check for 'Online' above first makes sure that the dialog has
      // loaded.
      expect(await dialog.getByRole('region', { name: 'Environments' }).count()).toBe(0)

      await machine.disconnect()
      await dialog.getByText('Offline').first().waitFor()
      // Listening again is enough: the dialog must return to 'Online' without a press on any
      // button.
      await machine.listen()
      await dialog.getByText('Online').first().waitFor()
    }),
)
