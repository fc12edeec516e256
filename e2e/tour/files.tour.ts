import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import encodeQr from 'qr'
import type { WindowKind } from '../harness/appWindow.ts'
import type { TourStops } from '../harness/walkStop.ts'
import { editorText, openFromTree, openThreadTool } from '../steps/files.ts'
import { openReview } from '../steps/git.ts'
import { scripted } from '../world/world.ts'

const WIDE: WindowKind[] = ['browser', 'desktop']

export const stops: TourStops = {
  editor: {
    async reach(app) {
      if (app.windowKind === 'phone') {
        await openReview(app)
        await app.press(app.page.getByRole('tab', { name: 'Files' }))
      } else {
        await app.openThread(app.world.threads.finished)
        await openThreadTool(app, 'Files')
      }
      await openFromTree(app, 'src/cart.ts')
      await editorText(app).getByText('discountFor').first().waitFor()
    },
  },
  'conflict-in-full-window': {
    alone: true,
    on: WIDE,
    seed: ({ projects }) =>
      projects.bakery.write({
        'src/prices.ts':
          'export const prices = {\n<<<<<<< main\n  rye: 420,\n=======\n  rye: 450,\n>>>>>>> spring\n}\n',
      }),
    async reach(app) {
      await app.openThread(app.world.threads.finished)
      await openThreadTool(app, 'Files')
      await app.press(app.page.getByRole('button', { name: 'Open in full window' }))
      await app.page.getByRole('button', { name: 'Close editor' }).waitFor()
      await openFromTree(app, 'src/prices.ts')
      await app.page.getByText('Accept both').waitFor()
    },
  },
  picture: {
    on: WIDE,
    seed: ({ projects }) =>
      writeFileSync(join(projects.bakery.path, 'code.gif'), encodeQr('rye', 'gif', { scale: 8 })),
    async reach(app) {
      await app.openThread(app.world.threads.finished)
      await openThreadTool(app, 'Files')
      await openFromTree(app, 'code.gif')
      await app.page.getByText(/^\d+ × \d+/).waitFor()
    },
  },
  notes: {
    async reach(app) {
      const { page } = app
      await app.openThread(app.world.threads.finished)
      if (app.windowKind === 'phone') {
        await app.press(page.getByRole('button', { name: 'Thread actions' }))
        await app.press(page.getByRole('button', { name: 'Notes' }))
        await page.getByRole('dialog').waitFor({ state: 'detached' })
      } else await openThreadTool(app, 'Notes')
      for (const todo of [
        'Round prices to whole cents',
        'Ask about gift cards that are older than three years',
      ]) {
        await page.getByLabel('New todo').fill(todo)
        await page.keyboard.press('Enter')
      }
      await app.press(page.getByRole('button', { name: 'Mark as done' }).last())
      await page.getByRole('textbox', { name: 'Notes' }).fill('Orders close at 18:00 on the day before.')
      await page.keyboard.press('Shift+Home')
      await page.getByRole('button', { name: 'Bold' }).waitFor()
    },
  },
  'thread-info': {
    on: WIDE,
    async seed({ projects: { bakery }, addThread }) {
      writeFileSync(join(bakery.path, 'code.gif'), encodeQr('rye', 'gif', { scale: 8 }))
      const say = `![The code](${bakery.path}/code.gif) leads to [the cart](src/cart.ts).`
      await addThread({ title: 'Print a code', prompt: scripted('Print a code', { say }) })
    },
    async reach(app) {
      await app.openThread({ title: 'Print a code' })
      await openThreadTool(app, 'Thread info')
      await app.press(app.page.getByRole('button', { name: 'Expand Thread info' }))
      await app.page.getByText('Location', { exact: true }).waitFor()
      await app.page.getByRole('button', { name: 'Image 1 of 1' }).locator('img').waitFor()
    },
  },
}
