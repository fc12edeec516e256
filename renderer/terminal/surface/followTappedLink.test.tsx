/*
 * Runs one tap scenario against both touch handlers, using a widget that is attached and laid out
 * so that taps hit real cells. Each case writes an address into a terminal, replays the events of
 * a finger on the screen element, and collects the addresses that the link provider reports.
 */
import { Terminal } from '@xterm/xterm'
import { expect, it } from 'vitest'
import { followTappedLinks } from './followTappedLink.ts'
import { scrollByTouch } from './scrollByTouch.ts'
import { TerminalLinkProvider } from './TerminalLinkProvider.ts'
import './terminalSurface.css'

it.each([
  ['phone', scrollByTouch],
  ['tablet', followTappedLinks],
])(
  'opens a link each time it is tapped on a %s, but not when the tap is beside it',
  async (_device, listen) => {
    const pane = document.createElement('div')
    document.body.append(pane)
    const widget = new Terminal({ cols: 40, rows: 5 })
    widget.open(pane)
    const opened: string[] = []
    widget.registerLinkProvider(new TerminalLinkProvider(widget, (url) => opened.push(url)))
    listen(pane, widget)
    await new Promise<void>((done) => widget.write('Local: http://localhost:4000/', done))
    const screen = pane.querySelector('.xterm-screen')!
    await expect.poll(() => screen.clientWidth).toBeGreaterThan(0)

    function tap(column: number) {
      const { left, top, width, height } = screen.getBoundingClientRect()
      // Aims at the middle of a cell in the top row. A tenth of the height is half of one of the 5
      // rows.
      const at = { clientX: left + ((column + 0.5) * width) / 40, clientY: top + height / 10 }
      const touch = new Touch({ identifier: 1, target: screen, ...at })
      const how = { changedTouches: [touch], bubbles: true, cancelable: true }
      const pointer = { pointerType: 'touch', bubbles: true, ...at }
      // Sends both kinds of event, because `followTappedLinks` listens to pointer events and
      // `scrollByTouch` to touch events.
      screen.dispatchEvent(new PointerEvent('pointerdown', pointer))
      screen.dispatchEvent(new TouchEvent('touchstart', { ...how, touches: [touch] }))
      screen.dispatchEvent(new PointerEvent('pointerup', pointer))
      screen.dispatchEvent(new TouchEvent('touchend', how))
    }
    // The address starts at column 7, after "Local: ", so column 12 is inside it and column 2 is
    // not.
    tap(12)
    tap(12)
    tap(2)
    expect(opened).toEqual(['http://localhost:4000/', 'http://localhost:4000/'])
    widget.dispose()
    pane.remove()
  },
)
