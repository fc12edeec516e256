/*
 * Shows the draft of a new thread as one pane among others, by connecting the project record and
 * the drag state to the deferred draft view. `onClose` and the pane's place are passed through
 * unchanged.
 */
import { DeferredDraftViewHost } from '../deferred/deferredFeatures.ts'
import { useProject } from '../../state/selectors/records.ts'
import { useIsPaneDragged, usePaneDropIndicator } from '../drag/dragState.ts'
import { usePaneDragTarget } from '../drag/usePaneDragTarget.ts'
import type { PanePlace } from './PaneArea.tsx'

type Props = PanePlace & { paneId: string; projectId: string; onClose: () => void }

export function DraftPane({ projectId, ...pane }: Props) {
  const { paneId, paneCount } = pane
  const project = useProject(projectId)
  // A single pane has nowhere to be moved to, so the handle is both unregistered here and withheld
  // from the view below.
  const { paneElementRef, dragHandleRef } = usePaneDragTarget({ paneId, handleRendered: paneCount > 1 })
  const isDragging = useIsPaneDragged(paneId)
  const dropIndicator = usePaneDropIndicator(paneId)
  // This check comes after the hooks, because their number must be the same in each render, even
  // when the project disappears.
  if (!project) return null
  return (
    <DeferredDraftViewHost
      {...pane}
      compact
      showCloseButton
      project={project}
      isDragging={isDragging}
      dropIndicator={dropIndicator}
      droppableRef={paneElementRef}
      dragHandleRef={paneCount > 1 ? dragHandleRef : undefined}
    />
  )
}
