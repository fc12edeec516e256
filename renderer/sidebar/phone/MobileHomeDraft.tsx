import { useState } from 'react'
import { t } from '../../frame/text/t.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { segmentsToPromptText } from '../../runtime/values/segments.ts'
import { DraftViewHost } from '../../shell/panes/DraftViewHost.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { getLaunchedThread, useProject } from '../../state/selectors/records.ts'
import { MobileComposeDock } from '../../thread-pane/compose/phone/MobileComposeDock.tsx'
import { launchClientSubmission } from '../../threads/actions/launch/launchClientSubmission.ts'

/**
 * A collapsed composer for a new thread in the given project. Once it is expanded, it ignores changes of
 * `projectId`. Otherwise, the user's text would move to another project, or disappear while the host is
 * briefly unreachable.
 */
export function MobileHomeDraft({ projectId: offeredId }: { projectId: string | undefined }) {
  const [isExpanded, setExpanded] = useState(false)
  const [held, setHeld] = useState({ offeredId, shownId: offeredId })
  const [launchedId, setLaunchedId] = useState<string>()
  if (!isExpanded && held.offeredId !== offeredId) setHeld({ offeredId, shownId: offeredId })
  const project = useProject(held.shownId)
  // The selected project was removed, here or on another device. Switch to the suggested one, so that the
  // user can still start a thread.
  if (!project && (isExpanded || held.shownId !== offeredId)) {
    setExpanded(false)
    setHeld({ offeredId, shownId: offeredId })
  }
  const unsent = useAppStore((state) => {
    const draft = isExpanded || !project ? undefined : state.draftContents[project.id]
    // A draft may contain photos but no text. Show the names of the photos then.
    return (
      draft && (segmentsToPromptText(draft.segments) || draft.attachments.map(({ name }) => name).join(', '))
    )
  })
  const isReadOnly = useReadOnlyReason(project?.remoteServerId) !== undefined
  if (!project || isReadOnly) return null
  return (
    <MobileComposeDock
      focusOnExpand
      dockClassName="m-home-draft"
      keyboardKey={`draft:${project.id}`}
      expanded={isExpanded}
      scrimLabel={t('Close')}
      collapsedTapLabel={t('New thread in {project}', { project: projectLabel(project) })}
      onExpandedChange={setExpanded}
    >
      <span aria-hidden className="m-draft-collapsed-placeholder">
        <span className="truncate">{unsent || t('New thread')}</span>
      </span>
      <div className="m-home-draft__view">
        <DraftViewHost
          key={`${project.id} ${launchedId}`}
          project={project}
          hideHero
          isLifted
          paneCount={1}
          autoFocusComposer={false}
          onProjectChange={(shownId) => {
            setHeld({ ...held, shownId })
            // Remember the project, so that it is still selected after a reload.
            useAppStore.setState({ lastDraftProjectId: shownId })
          }}
          onStart={(request) => {
            const launch = launchClientSubmission(project, request)
            const thread = getLaunchedThread(request.threadId ?? '')
            if (thread) {
              // The list stays mounted behind the new thread. Replace its composer, which may still be
              // dictating text or copying files for that thread. Otherwise, these would end up in the next
              // draft.
              setLaunchedId(thread.id)
              setExpanded(false)
            }
            return launch
          }}
        />
      </div>
    </MobileComposeDock>
  )
}
