import type { ComponentProps } from 'react'
import type { Project } from '../../contracts/records/projects/project.ts'
import { ThreadDraftView } from '../../drafts/ThreadDraftView.tsx'
import { useProjectAgentStatuses } from '../../state/selectors/agentStatuses.ts'
import { launchClientSubmission } from '../../threads/actions/launch/launchClientSubmission.ts'
import { useProjectLastDraftConfig } from '../../threads/actions/projects/useProjectLastDraftConfig.ts'

type Props = Partial<ComponentProps<typeof ThreadDraftView>> & { project: Project }

/**
 * The page on which the user writes the first message of a new thread, with the agents of the project's
 * machine. If the page is in a pane, the new thread then opens in that pane.
 */
export function DraftViewHost(props: Props) {
  const { project, paneId } = props
  const agents = useProjectAgentStatuses(project)
  const lastDraftConfig = useProjectLastDraftConfig(project.id)
  return (
    <ThreadDraftView
      {...agents}
      lastDraftConfig={lastDraftConfig}
      onStart={(request) => launchClientSubmission(project, request, { replacePaneId: paneId })}
      {...props}
    />
  )
}
