import type { TourStops } from '../harness/walkStop.ts'

/**
 * Defines a screen with the practice agent's answer to a prompt. It is reached as soon as
 * the answer contains `shown`.
 */
function answerTo(prompt: string, shown: string): TourStops[string] {
  return {
    seed: (world) => world.addThread({ title: 'An answer', prompt, trusted: true }),
    async reach({ page, openThread }) {
      await openThread({ title: 'An answer' })
      await page.locator(shown).first().waitFor()
    },
  }
}

const images = answerTo('images', '[data-quorvane-image-card] img')

export const stops: TourStops = {
  markdown: answerTo('markdown', '[data-highlighted=true]:has-text("function")'),
  math: answerTo('math', '.katex-display'),
  'native-visual': answerTo('visual', '[data-native-node]'),
  'html-visual': answerTo('html', '[data-quorvane-html-visual] iframe:not([inert])'),
  lightbox: {
    ...images,
    async reach(app) {
      await app.openThread({ title: 'An answer' })
      await app.press(app.page.getByRole('button', { name: 'Open image' }).last())
      await app.page.getByRole('button', { name: 'Image 4 of 4' }).locator('img').waitFor()
    },
  },
}
