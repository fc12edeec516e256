/*
 * Plays long presses and drags on a terminal that has both touch handlers attached, and checks the
 * selection and the menu after them. The steps share one widget and one mock, so the menu calls
 * add up from step to step.
 */
import { Terminal } from '@xterm/xterm'
import { expect, it, vi } from 'vitest'
import { scrollByTouch } from './scrollByTouch.ts'
import { selectByTouch } from './selectByTouch.ts'

it('selects the word under a long press, extends it by dragging, then opens the menu', async () => {
  const pane = document.createElement('div')
  document.body.append(pane)
  const widget = new Terminal({ cols: 20, rows: 5 })
  widget.open(pane)
  const openMenu = vi.fn()
  pane.addEventListener('contextmenu', openMenu)
  // Must be attached before `scrollByTouch`. Both listen on the same pane, and `selectByTouch` can
  // only keep an event from listeners that were added after it.
  selectByTouch(pane, widget)
  scrollByTouch(pane, widget)
  await new Promise<void>((done) => widget.write('see http://localhost:4000/a_b, 漢字 and\r\nmore', done))
  const screen = pane.querySelector('.xterm-screen')!
  await expect.poll(() => screen.clientWidth).toBeGreaterThan(0)

  const finger = (type: string, column: number, row: number) => {
    const { left, top, width, height } = screen.getBoundingClientRect()
    const at = { clientX: left + ((column + 0.5) * width) / 20, clientY: top + ((row + 0.5) * height) / 5 }
    const touch = new Touch({ identifier: 1, target: screen, ...at })
    const touches = type === 'touchend' ? [] : [touch]
    const how = { touches, changedTouches: [touch], bubbles: true, cancelable: true }
    screen.dispatchEvent(new TouchEvent(type, how))
  }
  const rest = async (column: number, row: number) => {
    finger('touchstart', column, row)
    // Waits longer than the 500 ms hold, so that the selection has started.
    await new Promise((done) => setTimeout(done, 600))
  }

  // The word under the finger begins on the line above.
  await rest(2, 1)
  expect(widget.getSelection()).toBe('http://localhost:4000/a_b')
  // Column 14 is the second half of the last wide character, which must be selected as a whole.
  finger('touchmove', 14, 1)
  expect(widget.getSelection()).toBe('http://localhost:4000/a_b, 漢字')
  expect(openMenu).not.toHaveBeenCalled()
  finger('touchend', 14, 1)
  expect(openMenu).toHaveBeenCalledOnce()

  // Between words there is nothing to select, so the menu only offers to paste.
  await rest(3, 0)
  finger('touchend', 3, 0)
  expect(widget.hasSelection()).toBe(false)
  expect(openMenu).toHaveBeenCalledTimes(2)

  // The finger moves two rows before the hold time is over. This cancels the long press, so the
  // menu count stays at 2.
  finger('touchstart', 2, 1)
  finger('touchmove', 2, 3)
  await new Promise((done) => setTimeout(done, 600))
  finger('touchend', 2, 3)
  expect(openMenu).toHaveBeenCalledTimes(2)
  widget.dispose()
  pane.remove()
})
