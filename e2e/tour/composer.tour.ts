import type { TourStops } from '../harness/walkStop.ts'
import type { App } from '../harness/withApp.ts'

async function type({ page, world, openThread, enterComposer }: App, text: string): Promise<void> {
  await openThread(world.threads.finished)
  await enterComposer()
  await page.keyboard.type(text)
}

export const stops: TourStops = {
  'chips-and-mentions': {
    async reach(app) {
      const { page, press } = app
      await type(app, 'Round the total in @cart.t')
      await press(page.getByRole('option', { name: /^cart\.ts/ }))
      await page.keyboard.type('as we did in @')
      await page.getByRole('group', { name: 'Files' }).waitFor()
    },
  },
  commands: {
    alone: true,
    seed: ({ projects }) =>
      projects.bakery.write({
        '.agents/skills/release/SKILL.md':
          '---\nname: release\ndescription: Tag a version and write its notes\n---\n',
      }),
    async reach(app) {
      await type(app, '/re')
      await app.page
        .getByRole('group', { name: 'Skills' })
        .getByRole('option', { name: /release/ })
        .waitFor()
    },
  },
  'pasted-picture': {
    async reach(app) {
      const { page } = app
      await type(app, 'Make the header this colour.')
      await page.getByRole('textbox', { name: 'Message', exact: true }).evaluate(async (editor) => {
        const canvas = new OffscreenCanvas(800, 600)
        Object.assign(canvas.getContext('2d')!, { fillStyle: 'teal' }).fillRect(0, 0, 800, 600)
        const clipboardData = new DataTransfer()
        clipboardData.items.add(new File([await canvas.convertToBlob()], 'colour.png', { type: 'image/png' }))
        editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
      })
      await page.locator('[data-quorvane-composer] .quorvane-attachment-bar img').waitFor()
    },
  },
  'add-menu': {
    async reach(app) {
      const { page, press } = app
      await type(app, '')
      await press(page.getByRole('button', { name: 'Add to the message' }))
      await press(page.getByText('Memory', { exact: true }))
      await page.getByText('Use memory').waitFor()
    },
  },
}
