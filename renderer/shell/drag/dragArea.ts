import type { DragDropManager, Draggable, Droppable } from '@dnd-kit/dom'
import type { Sortable } from '@dnd-kit/dom/sortable'
import { createContext } from 'react'

export type DragToolkit = {
  manager: DragDropManager
  Draggable: typeof Draggable
  Droppable: typeof Droppable
  Sortable: typeof Sortable
}

/** Registers one element with the drag library. Returns a function that unregisters it. */
type Enter = (toolkit: DragToolkit) => () => void

/** A press that began before the drag library had loaded, and its latest move. */
export type HeldPress = { press: PointerEvent; move?: PointerEvent }

/**
 * The draggable elements and drop targets of a window, or of a single list in it. They are collected here,
 * because the drag library loads only after the first paint.
 */
export class DragArea {
  held?: HeldPress
  #toolkit: DragToolkit | undefined
  readonly #members = new Map<Enter, (() => void) | undefined>()

  takeHeld(): HeldPress | undefined {
    const { held } = this
    delete this.held
    return held
  }

  join(enter: Enter): () => void {
    this.#members.set(enter, this.#toolkit && enter(this.#toolkit))
    return () => {
      this.#members.get(enter)?.()
      this.#members.delete(enter)
    }
  }

  open(toolkit: DragToolkit): () => void {
    this.#toolkit = toolkit
    for (const enter of this.#members.keys()) this.#members.set(enter, enter(toolkit))
    return () => {
      this.#toolkit = undefined
      for (const [enter, leave] of this.#members) {
        leave?.()
        this.#members.set(enter, undefined)
      }
    }
  }
}

/** Null disables drag and drop. */
export const DragAreaContext = createContext<DragArea | null>(null)
