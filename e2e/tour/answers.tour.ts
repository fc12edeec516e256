import type { TourStops } from '../harness/walkStop.ts'
import { scripted } from '../world/world.ts'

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

const page = (number: number) => `\`\`\`quorvane-html-v1 Page ${number}\n<p>Loaf ${number}</p>\n\`\`\``
const pages = scripted('Show me five', { say: [1, 2, 3, 4, 5].map(page).join('\n\n') })
const images = answerTo('images', '[data-quorvane-image-card] img')

export const stops: TourStops = {
  markdown: answerTo('markdown', '[data-highlighted=true]:has-text("function")'),
  math: answerTo('math', '.katex-display'),
  'native-visual': answerTo('visual', '[data-native-node]'),
  'html-visual': answerTo('html', '[data-quorvane-html-visual] iframe:not([inert])'),
  /** An answer with more pages than can run at once. The last ones only run in full screen. */
  'fifth-html-visual': {
    ...answerTo(pages, ''),
    async reach({ page, press, openThread }) {
      await openThread({ title: 'An answer' })
      const fifth = page.getByRole('group', { name: 'Page 5' })
      await fifth.getByText('Open it in full screen').waitFor()
      await press(fifth.getByRole('button', { name: 'Open full screen' }))
      await page.getByRole('dialog').locator('iframe:not([inert])').waitFor()
    },
  },
  lightbox: {
    ...images,
    async reach(app) {
      await app.openThread({ title: 'An answer' })
      await app.press(app.page.getByRole('button', { name: 'Open image' }).last())
      await app.page.getByRole('button', { name: 'Image 4 of 4' }).locator('img').waitFor()
    },
  },
}
