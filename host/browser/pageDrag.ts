import { setTimeout as wait } from 'node:timers/promises'
import type { PageTarget } from './pageBrowser.ts'

const ANSWER_LIMIT_MS = 1000

type Place = { x: number; y: number; modifiers: number }
type Mouse = Place & { action: 'pressed' | 'released' | 'moved' }

/**
 * Carries out drags within a page. The browser would leave them to the system's drag and drop, which doesn't
 * follow our simulated mouse: a drag would never end, and the page would get no more mouse events.
 */
export function followDrags(page: PageTarget) {
  let data: object | undefined
  let isDown = false
  let last: Place = { x: 0, y: 0, modifiers: 0 }
  let steps: Promise<unknown> | undefined

  function tell(type: string) {
    const event = { type, ...last, data }
    const told = (steps ?? Promise.resolve())
      // A page that is being left may never answer, and the next event waits for this one, so limit the wait.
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
    // The user may have released the button before the page reported the drag. Drop at once then.
    if (!isDown) drop()
  })
  return {
    /** Continues a drag. Returns false if there is none. */
    follow({ action, x, y, modifiers }: Mouse): boolean {
      last = { x, y, modifiers }
      if (action !== 'moved') isDown = action === 'pressed'
      if (!data) return false
      if (isDown) tell('dragOver')
      else drop()
      return true
    },
    /** Resolves once the drag has ended. Until then, the page ignores the mouse. */
    ended: () => steps,
  }
}
