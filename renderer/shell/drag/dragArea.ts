import type { DragDropManager, Draggable, Droppable } from '@dnd-kit/dom'
import type { Sortable } from '@dnd-kit/dom/sortable'
import { createContext } from 'react'

export type DragToolkit = {
  manager: DragDropManager
  Draggable: typeof Draggable
  Droppable: typeof Droppable
  Sortable: typeof Sortable
}

/** Makes one element known to the toolkit, and answers how to take that back. */
type Enter = (toolkit: DragToolkit) => () => void

/** A press that began before the toolkit was there, and how far it has come. */
export type HeldPress = { press: PointerEvent; move?: PointerEvent }

/** What can be dragged or dropped on in one window, kept for the toolkit, which loads only after the first paint. */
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

/** Without one, nothing can be dragged. */
export const DragAreaContext = createContext<DragArea | null>(null)
