/*
 * Renders the row that starts a thread in one project, by press, drag or menu. The outer component
 * decides whether the row may exist; the inner one holds the drag, draft and menu state, so none
 * of it is set up on a read-only host. The row also shows whether the project's draft is open and
 * whether it has content.
 */
import { Columns2, Plus } from 'lucide-react'
import { useId } from 'react'
import { t } from '../../frame/text/t.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { useAreaDraggable } from '../../shell/drag/useDragMember.ts'
import { useIsProjectDraftShown, useThreadPaneCount } from '../../state/selectors/panes.ts'
import { useProject } from '../../state/selectors/records.ts'
import { useHasProjectDraftContent } from '../../state/selectors/threads.ts'
import {
  openNewThreadDraft,
  openNewThreadDraftSideBySide,
} from '../../threads/actions/navigation/newThreadDrafts.ts'
import { SidebarButton } from '../SidebarButton.tsx'
import { DraftDot } from './rowControls.tsx'
import { type Action, RowMenu, SEPARATOR, useRowMenu } from './rowMenu.tsx'

type Props = {
  projectId: string
  /** Actions to start a thread in another project, shown at the top of the menu. */
  otherProjects?: Action[]
}

/**
 * Opens a draft for a new thread. Dragging it onto the panes opens the draft there. Hidden on a device that
 * may only watch.
 */
export function NewThreadEntry(props: Props) {
  // Undefined means that writing is allowed, so any reason, whatever its text, hides the row.
  const isReadOnly = useReadOnlyReason(useProject(props.projectId)?.remoteServerId) !== undefined
  return !isReadOnly && <Entry {...props} />
}

function Entry({ projectId, otherProjects = [] }: Props) {
  // The id comes from `useId` rather than the project, so two rows for the same project don't
  // collide as draggables. The project travels in `data`.
  const { ref, handleRef } = useAreaDraggable({
    id: `new-thread:${useId()}`,
    type: 'new-thread',
    data: { type: 'new-thread', projectId },
  })
  const project = useProject(projectId)
  // Empty while the project isn't found; the row still renders.
  const name = project ? projectLabel(project) : ''
  const isActive = useIsProjectDraftShown(projectId)
  const hasDraft = useHasProjectDraftContent(projectId)
  const paneCount = useThreadPaneCount()
  const menu = useRowMenu()
  // Offered beside one or two panes. With none there is nothing to open beside, and from three on
  // the entry is disabled.
  const beside: Action = {
    id: 'open-as-panel',
    label: t('Open side by side'),
    icon: <Columns2 />,
    isDisabled: paneCount === 0 || paneCount > 2,
    run: () => openNewThreadDraftSideBySide(projectId),
  }
  // The menu handlers and the drag `ref` sit on the wrapper, while `handleRef` goes to the button,
  // which is the part to grab.
  return (
    <>
      <div ref={ref} className="min-w-0" {...menu.handlers}>
        <SidebarButton
          tooltipAlways
          handleRef={handleRef}
          icon={<Plus aria-hidden />}
          label={t('New thread')}
          accessibleName={t('New thread in {project}', { project: name })}
          tooltip={t('New thread in {project}', { project: name })}
          isActive={isActive}
          onPress={() => openNewThreadDraft(projectId)}
          suffix={hasDraft && <DraftDot />}
        />
      </div>
      {menu.surface && (
        <RowMenu
          surface={menu.surface}
          label={t('New thread')}
          lines={[...otherProjects, SEPARATOR, beside]}
        />
      )}
    </>
  )
}
