/*
 * Test data and steps for reviewing changes: a fake forge with an agent that returns a ready-made
 * guide, and helpers that comment on a line of a changed file. The comment helpers build on each
 * other, from the file's region to the line's row, its button and finally the text box.
 */
import type { Locator } from 'playwright-core'
import type { App, AppOptions } from '../harness/withApp.ts'
import { installForge } from '../world/forge.ts'
import { installStandInAgent } from '../world/standInAgent.ts'
import { hoverAndClick, pressUntil } from './hoverUntil.ts'

const GUIDE = {
  summary: 'Times to pick up an order, from the page to the bakery.',
  stops: [
    {
      title: 'How it looks',
      body: 'The list of times gets a place of its own.',
      files: ['public/shop.css'],
      questions: [],
      excerpts: [],
    },
    {
      title: 'Which times there are',
      body: 'A quarter of an hour apart, from **seven** on.',
      lookClosely: true,
      files: ['src/pickUp.ts'],
      questions: ['Why is the shop closed on Mondays?'],
      excerpts: [{ path: 'src/pickUp.ts', startLine: 4, endLine: 8 }],
    },
  ],
}

/**
 * Adds a fake GitHub, and an agent that answers every prompt with a guide to the first pull request of
 * bakery.
 */
export const installForgeWithGuide = {
  async prepare(place) {
    // The guide is sent as JSON text, since the agent answers with a string.
    installStandInAgent(place, 'opencode', { models: { one: 'One' }, says: JSON.stringify(GUIDE) })
    await installForge(place)
  },
  seed: ({ client }) => client.call('refreshAgentStatuses', { wslDistros: [] }),
} satisfies AppOptions

export const shownFile = ({ page }: Pick<App, 'page'>, path: string) =>
  page.getByRole('region', { name: path, exact: true })

export async function openCommentForm(app: App, path: string, line: number): Promise<Locator> {
  // Looks for the number in the new version of the file, so a removed line can't be chosen.
  const row = shownFile(app, path)
    .locator('tr')
    .filter({ has: app.page.locator(`[data-line-new-num="${line}"]`) })
  const widget = row.locator('.diff-add-widget')
  // A finger can't hover, so here pressing the line number has to bring up the button.
  if (app.byFinger) {
    await pressUntil(app, row.locator(`[data-line-new-num="${line}"]`), widget)
    await app.press(widget)
  } else await hoverAndClick(row, widget)
  return app.page.getByRole('textbox', { name: `Comment on line ${line}`, exact: true })
}

export async function commentOnLine(app: App, path: string, line: number, text: string): Promise<void> {
  const box = await openCommentForm(app, path, line)
  await box.fill(text)
  await box.press('Control+Enter')
  // Waits until the form is gone, so that the next step doesn't find the old text box.
  await box.waitFor({ state: 'detached' })
}
