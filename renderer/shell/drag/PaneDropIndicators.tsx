import type { PaneDropMark } from './dragData.ts'

const CLASSES = {
  replace: 'inset-0 bg-accent-soft ring-1 ring-accent ring-inset',
  'insert-left': 'inset-y-0 left-0 w-0.5 bg-accent',
  'insert-right': 'inset-y-0 right-0 w-0.5 bg-accent',
  'insert-top': 'inset-x-0 top-0 h-0.5 bg-accent',
  'insert-bottom': 'inset-x-0 bottom-0 h-0.5 bg-accent',
}

/** Marks what a drop would do to a pane. The pane must be a positioned element. */
export function PaneDropIndicators({ dropIndicator }: { dropIndicator?: PaneDropMark | null | undefined }) {
  if (!dropIndicator) return null
  return (
    <div
      aria-hidden
      data-drop-indicator={dropIndicator}
      className={`pointer-events-none absolute z-30 ${CLASSES[dropIndicator]}`}
    />
  )
}
