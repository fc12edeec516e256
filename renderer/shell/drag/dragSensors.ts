import { KeyboardSensor, PointerActivationConstraints, PointerSensor } from '@dnd-kit/dom'

/** Rows with a menu, which a resting finger opens: only a pointer drags them. */
const MENU_ROWS = new Set<unknown>(['thread', 'project', 'worktree-group', 'new-thread'])

/** How every drag begins. */
export const DRAG_SENSORS = [
  PointerSensor.configure({
    // A finger that moves at once means to scroll.
    activationConstraints: ({ pointerType }) => [
      pointerType === 'touch'
        ? new PointerActivationConstraints.Delay({ value: 250, tolerance: 5 })
        : new PointerActivationConstraints.Distance({ value: 5 }),
    ],
    // Sensors of its own for such a row would take the options from all other sources.
    preventActivation: (event, source) =>
      (event.pointerType === 'touch' && MENU_ROWS.has(source.type)) ||
      PointerSensor.defaults.preventActivation?.(event, source) === true,
  }),
  // Enter belongs to the row itself, which it opens.
  KeyboardSensor.configure({
    keyboardCodes: { ...KeyboardSensor.defaults.keyboardCodes, start: ['Space'] },
  }),
]
