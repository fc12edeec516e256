import {
  type Draggable,
  KeyboardSensor,
  PointerActivationConstraints,
  PointerSensor,
  type PointerSensorOptions,
} from '@dnd-kit/dom'
import type { HeldPress } from './dragArea.ts'
import { pickUpKey } from './pickUpKey.ts'

/** Rows with a menu, which a long press opens. A sideways move drags them. */
const MENU_ROWS = new Set<unknown>(['thread', 'project', 'worktree-group', 'new-thread'])

export class WindowPointerSensor extends PointerSensor {
  /** Continues a press that began before this sensor was loaded. */
  takeUp({ press, move }: HeldPress): void {
    const inner = [...this.manager.registry.draggables].filter((source) =>
      grip(source)?.contains(press.target as Node),
    )
    // Offer the press to the innermost draggable element first, like an event that bubbles.
    inner.sort((one, other) => (grip(one)!.contains(grip(other)!) ? 1 : -1))
    const source = inner.find((candidate) => {
      this.handlePointerDown(press, candidate, this.options)
      return 'sensor' in press
    })
    if (source && move) this.handlePointerMove(move, source)
  }
}

const grip = ({ handle, element }: Draggable) => handle ?? element

const pointerOptions: PointerSensorOptions = {
  activationConstraints({ pointerType }, { type }) {
    if (pointerType !== 'touch') return [new PointerActivationConstraints.Distance({ value: 5 })]
    return [
      MENU_ROWS.has(type)
        ? new PointerActivationConstraints.Distance({ value: 20, tolerance: { y: 10 } })
        : // A finger that moves at once is scrolling.
          new PointerActivationConstraints.Delay({ value: 250, tolerance: 5 }),
    ]
  },
}

/** The sensors that start a drag, by pointer or by keyboard. */
export const DRAG_SENSORS = [
  { plugin: WindowPointerSensor, options: pointerOptions },
  KeyboardSensor.configure({
    keyboardCodes: { ...KeyboardSensor.defaults.keyboardCodes, start: ['Space'] },
    preventActivation(event, source) {
      const handle = grip(source)
      return event.target !== handle || (pickUpKey(handle) === 'Shift+Space' && !event.shiftKey)
    },
  }),
]
