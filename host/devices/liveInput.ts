import type { PreviewInput } from '../../renderer/contracts/wire/devicePreview.ts'
import { typingLine } from './typingLine.ts'

type Point = { x: number; y: number }
export type ScreenSize = { width: number; height: number }

const BUTTONS: Record<string, number> = { home: 3, back: 4, recents: 187 }
const KEYS: Record<string, number> = {
  ArrowUp: 19,
  ArrowDown: 20,
  ArrowLeft: 21,
  ArrowRight: 22,
  Tab: 61,
  Enter: 66,
  Backspace: 67,
  PageUp: 92,
  PageDown: 93,
  Escape: 111,
  Delete: 112,
  Home: 122,
  End: 123,
}
const SCROLL_MS = 120
/**
 * The usual width of a phone's picture in the client, in pixels. Clients send wheel distances in these
 * pixels, so they have to be converted to those of the device.
 */
const VIEWER_WIDTH = 400

/**
 * Converts the user's input on a device's picture into commands for its shell. If the device's `input`
 * program supports single movements, the device follows the finger. Older devices get a gesture only once it
 * has ended.
 */
export function createLiveInput(write: (line: string) => void, size: ScreenSize, followsFingers: boolean) {
  let down: { from: Point; at: Point; since: number } | undefined
  let scrolled = { x: 0, y: 0 }
  let scrolling: NodeJS.Timeout | undefined
  const pixels = ({ x, y }: Point) => `${Math.round(x * size.width)} ${Math.round(y * size.height)}`

  function touch(at: Point | undefined): void {
    const before = down
    if (at) {
      down = before ? { ...before, at } : { from: at, at, since: Date.now() }
      if (followsFingers) write(`input motionevent ${before ? 'MOVE' : 'DOWN'} ${pixels(at)}`)
      return
    }
    down = undefined
    if (!before) return
    if (followsFingers) return write(`input motionevent UP ${pixels(before.at)}`)
    const [from, to] = [pixels(before.from), pixels(before.at)]
    const held = Math.min(2000, Math.max(100, Date.now() - before.since))
    write(from === to && held < 500 ? `input tap ${to}` : `input swipe ${from} ${to} ${held}`)
  }

  /** Combines the events of a mouse wheel, which arrive much faster than the device can swipe. */
  function scroll(at: Point, x: number, y: number): void {
    scrolled = { x: scrolled.x + x, y: scrolled.y + y }
    scrolling ??= setTimeout(() => {
      const scale = size.width / VIEWER_WIDTH
      const clamp = (value: number) => Math.min(0.98, Math.max(0.02, value))
      const to = {
        x: clamp(at.x - (scrolled.x * scale) / size.width),
        y: clamp(at.y - (scrolled.y * scale) / size.height),
      }
      write(`input swipe ${pixels(at)} ${pixels(to)} ${SCROLL_MS}`)
      scrolled = { x: 0, y: 0 }
      scrolling = undefined
    }, SCROLL_MS)
  }

  return (input: PreviewInput): void => {
    switch (input.type) {
      case 'touch':
        return touch(input.points[0])
      case 'cancel': {
        if (down && followsFingers) write(`input motionevent CANCEL ${pixels(down.at)}`)
        down = undefined
        return
      }
      case 'scroll':
        return scroll(input.at, input.x, input.y)
      case 'key': {
        if (input.phase === 'up') return
        const code = KEYS[input.key]
        if (code) write(`input keyevent ${code}`)
        else if (/^.$/u.test(input.key)) write(typingLine(input.key))
        return
      }
      case 'text':
        return write(typingLine(input.text))
      case 'button': {
        const code = BUTTONS[input.name]
        if (code) write(`input keyevent ${code}`)
        return
      }
      case 'fold':
      case 'reset-video':
    }
  }
}
