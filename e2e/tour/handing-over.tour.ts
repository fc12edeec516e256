/*
 * Shows how work passes from one agent or thread to another: to a sub-agent, a side chat, another
 * agent or a fork. The threads are seeded with scripted prompts, so the replies that the stops
 * wait for are known in advance. `continued` builds the three stops that go through the dialog for
 * continuing in another agent, and these share `prepare`, which installs the agent that takes
 * over.
 */
import type { TourStops } from '../harness/walkStop.ts'
import { threadRow } from '../steps/sidebar.ts'
import type { Place } from '../world/place.ts'
import { installStandInAgent } from '../world/standInAgent.ts'
import { scripted } from '../world/world.ts'
import { picker } from '../steps/picker.ts'

/**
 * The last step is a wait, which keeps the sub-agent at work after its message. The `sub-agent`
 * stop needs that, because it looks for a timer.
 */
const prompt = scripted('Look into the ovens', {
  delegate: 'Survey the ovens',
  steps: [{ say: 'Two ovens are cold.' }, { run: 'ls' }, { wait: 600_000 }],
})

const prepare = (place: Place) =>
  installStandInAgent(place, 'qwen', { models: { coder: 'Coder' }, says: 'I take over.' })

/**
 * `button` decides how far the dialog is taken. 'Model' opens the picker and stops at its list,
 * where `shown` is 'Coder'. 'Switch' is pressed at once, and 'Fork' only after its tab, and both
 * then wait for the new agent's 'I take over.'
 */
const continued = (button: string, shown: string | RegExp): TourStops[string] => ({
  on: ['browser', 'desktop'],
  prepare,
  seed: (world) => world.addThread({ title: 'Rye', prompt: scripted('Rye?', { say: 'Rye it is.' }) }),
  async reach({ page, press, openThread }) {
    await openThread({ title: 'Rye' })
    await press(page.getByRole('button', { name: 'Continue in another agent' }))
    const dialog = page.getByRole('dialog')
    // The button for forking belongs to another tab, so that tab has to be opened before the
    // button is looked for.
    if (button === 'Fork') await press(dialog.getByRole('tab', { name: 'Fork a new thread' }))
    await press(
      button === 'Model' ? picker(dialog, button) : dialog.getByRole('button', { name: button, exact: true }),
    )
    await page.getByText(shown).first().waitFor()
  },
})

export const stops: TourStops = {
  'sub-agent': {
    seed: (world) => world.addThread({ title: 'Ovens', prompt, until: 'working', trusted: true }),
    async reach({ page, press, openThread, windowKind }) {
      await openThread({ title: 'Ovens' })
      const docked = page.getByRole('region', { name: 'Sub-agents' }).getByRole('listitem')
      // Creating the `docked` locator searches nothing yet, so it does no harm on a phone, where
      // this line uses the button instead.
      await press(windowKind === 'phone' ? page.getByRole('button', { name: /^Open sub-agent/ }) : docked)
      await page.getByText('Two ovens are cold.', { exact: true }).waitFor()
      await page
        .getByRole('region', { name: /Survey the ovens/ })
        .getByRole('timer')
        .waitFor()
    },
    settings: { threadDocksPlacement: 'composer' },
  },
  'side-chat': {
    on: ['desktop'],
    seed: (world) => world.addThread({ title: 'Rye', prompt: scripted('Rye?', { say: 'Rye it is.' }) }),
    async reach({ page, openThread, send }) {
      await openThread({ title: 'Rye' })
      // The scripted answer travels inside the command itself, so the side chat replies with a
      // text that the next line can wait for.
      await send(`/btw ${scripted('Why rye?', { say: 'It keeps longer.' })}`)
      await page.getByText('It keeps longer.', { exact: true }).waitFor()
    },
  },
  'other-agent': continued('Model', 'Coder'),
  switched: continued('Switch', 'I take over.'),
  'forked-to-agent': continued('Fork', 'I take over.'),
  fork: {
    on: ['browser', 'desktop'],
    seed: (world) => world.addThread({ title: 'Rye', prompt: scripted('Rye?', { say: 'Rye it is.' }) }),
    async reach(app) {
      const { page, press, openContextMenu } = app
      await openContextMenu(threadRow(app, { title: 'Rye' }))
      await press(page.getByRole('menuitem', { name: /^Fork/ }))
      await press(
        page.getByRole('dialog', { name: 'Fork thread' }).getByRole('button', { name: 'Fork', exact: true }),
      )
      // The title in the list shows that the fork exists, and the next wait that its conversation
      // is on the page.
      await threadRow(app, { title: 'Rye (fork)' }).waitFor()
      await page.getByText('Rye it is.', { exact: true }).waitFor()
    },
  },
}
