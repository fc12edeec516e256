import { expect, it } from 'vitest'
import { ChatScroll } from './ChatScroll.ts'
import { createChatFollowController } from './chatFollowController.ts'

/**
 * Behaves like a browser's scroll area: when its content becomes shorter, the scroll position becomes
 * smaller, and stays so when the content grows again.
 */
class Scroller {
  dataset = {}
  scrollHeight = 800
  clientHeight = 300
  #top = 0
  get scrollTop() {
    return (this.#top = Math.min(this.#top, this.scrollHeight - this.clientHeight))
  }
  set scrollTop(top: number) {
    this.#top = top
  }
}

it.each([
  ['returns to the prompt that was at the top', false, 500],
  ['does not move if the user is already scrolling', true, 200],
])('after a pane with a terminal was closed and reopened, the conversation %s', (_name, doesScroll, top) => {
  const scroller = new Scroller()
  const scroll = new ChatScroll(() => ({
    scroller: scroller as unknown as HTMLElement,
    follow: createChatFollowController(),
    jumpToEnd: () => {},
    showButton: () => {},
    clearPromptAnchor: () => {},
  }))
  scroll.open()
  scroll.anchorToPrompt()
  scroller.scrollTop = 500
  scroll.handleScroll()

  scroll.dispose()
  scroller.clientHeight = 600
  expect(scroller.scrollTop).toBe(200)
  scroll.open()
  if (doesScroll) scroll.markUserScrollIntent()
  // Simulate the list, which makes the space below the prompt as high as the view.
  scroller.scrollHeight = 1100
  scroll.settle()
  expect(scroller.scrollTop).toBe(top)
})
