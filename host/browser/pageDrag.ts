import { setTimeout as wait } from 'node:timers/promises'
import type { PageTarget } from './pageBrowser.ts'

const ANSWER_LIMIT_MS = 1000

type Place = { x: number; y: number; modifiers: number }
type Mouse = Place & { action: 'pressed' | 'released' | 'moved' }

/**
 * What is dragged in a page would be handed to the system's own drag and drop, which knows nothing of our mouse: it would
 * never arrive anywhere, and the page would hear of no mouse any more.
 */
export function followDrags(page: PageTarget) {
  let data: object | undefined
  let isDown = false
  let last: Place = { x: 0, y: 0, modifiers: 0 }
  let steps: Promise<unknown> | undefined

  function tell(type: string) {
    const event = { type, ...last, data }
    const told = (steps ?? Promise.resolve())
      // A page that is leaving may never answer, and the next one waits for this.
      .then(() => Promise.race([page.send('Input.dispatchDragEvent', event), wait(ANSWER_LIMIT_MS)]))
      .catch(() => undefined)
      .then(() => {
        if (steps === told) steps = undefined
      })
    steps = told
  }
  function drop() {
    tell('dragOver')
    tell('drop')
    data = undefined
  }

  page.on('Input.dragIntercepted', (dragged: { data: object }) => {
    data = dragged.data
    tell('dragEnter')
    // A quick hand has let go before the page says that it drags.
    if (!isDown) drop()
  })
  return {
    /** Goes on with a drag, if there is one. */
    follow({ action, x, y, modifiers }: Mouse): boolean {
      last = { x, y, modifiers }
      if (action !== 'moved') isDown = action === 'pressed'
      if (!data) return false
      if (isDown) tell('dragOver')
      else drop()
      return true
    },
    /** Until a drag has ended, the page takes nothing of the mouse. */
    ended: () => steps,
  }
}
