import { Accessibility, type Draggable, type Droppable } from '@dnd-kit/dom'
import { DragDropProvider, useDragDropMonitor } from '@dnd-kit/react'
import { type ComponentProps, useState } from 'react'
import { announcements } from './dragAnnouncements.ts'
import { DRAG_SENSORS } from './dragSensors.ts'

type Props = ComponentProps<typeof DragDropProvider>
type Plugins = Extract<Props['plugins'], readonly unknown[]>

/**
 * Removes the drag library's accessibility plugin. It marks draggable buttons as toggle buttons, and
 * announces drags in English and with ids.
 */
export const withoutAccessibilityPlugin = (plugins: Plugins): Plugins =>
  plugins.filter((plugin) => plugin !== Accessibility)

/** Enables dragging and sorting. Each drag handle must be a button, or have its own role and `tabIndex`. */
export function DragProvider({ children, ...props }: Props) {
  return (
    <DragDropProvider sensors={DRAG_SENSORS} plugins={withoutAccessibilityPlugin} {...props}>
      {children}
      <DragSpeech />
    </DragDropProvider>
  )
}

function DragSpeech() {
  const [said, setSaid] = useState('')
  const say = (text: string | undefined) => text && setSaid(text)
  useDragDropMonitor<object, Draggable, Droppable>({
    onDragStart: ({ operation }) => say(announcements.start(operation)),
    onDragOver: ({ operation }) => say(announcements.over(operation)),
    onDragEnd: ({ operation, canceled }) => say(announcements.end(operation, canceled)),
  })
  return (
    <span role="status" className="sr-only">
      {said}
    </span>
  )
}
