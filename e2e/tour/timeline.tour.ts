import type { TourStops } from '../harness/walkStop.ts'
import { hoverUntil } from '../steps/hoverUntil.ts'

export const stops: TourStops = {
  tools: {
    seed: (world) => world.addThread({ title: 'Every tool', prompt: 'tools', trusted: true }),
    async reach({ page, press, openThread }) {
      await openThread({ title: 'Every tool' })
      for (const name of [/3 searches/, /find issues/, /4 edits/, /Exit code 1/])
        await press(page.getByRole('button', { name }))
      await press(page.getByRole('button', { name: /edits:/ }))
      await page.locator('.diff-line').first().waitFor()
    },
  },
  conversation: {
    async seed(world) {
      const thread = await world.addThread({ title: 'A bit of everything', prompt: 'think', trusted: true })
      for (const prompt of ['run ls missing', 'subagent 1', 'compact', 'tour'])
        await world.prompt(thread, prompt)
    },
    async reach({ page, openThread }) {
      await openThread({ title: 'A bit of everything' })
      await page.getByText('That was the tour.').first().waitFor()
    },
  },
  'prompt-rail': {
    on: ['browser'],
    viewport: { width: 1600, height: 900 },
    async seed(world) {
      const thread = await world.addThread({ title: 'Many turns', prompt: 'many 30', trusted: true })
      for (const prompt of ['files', 'tour', 'many 40']) await world.prompt(thread, prompt)
    },
    async reach({ page, openThread }) {
      await openThread({ title: 'Many turns' })
      const prompt = page.getByRole('toolbar', { name: 'Prompts' }).getByRole('button').nth(2)
      await hoverUntil(prompt, page.locator('.quorvane-prompt-rail-card'))
    },
  },
  revert: {
    on: ['browser'],
    async reach({ page, press, world, openThread }) {
      await openThread(world.threads.finished)
      await press(page.getByRole('button', { name: 'Revert to here' }).last())
      await page.getByText('Revert to this message?').waitFor()
    },
  },
}
