import { GripVertical } from 'lucide-react'
import type { Ref } from 'react'
import { t } from '../../frame/text/t.ts'

export function ThreadDragHandle({ handleRef }: { handleRef: Ref<HTMLDivElement> | undefined }) {
  return (
    <div
      ref={handleRef}
      role="button"
      tabIndex={0}
      data-quorvane-thread-drag-handle=""
      aria-label={t('Move pane')}
      className="quorvane-no-drag grid h-6 w-4 shrink-0 cursor-grab touch-none place-items-center rounded-sm text-muted outline-focus hover:text-foreground focus-visible:outline-2 active:cursor-grabbing"
    >
      <GripVertical aria-hidden className="size-3.5" />
    </div>
  )
}
