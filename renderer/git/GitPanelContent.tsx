import { Suspense } from 'react'
import { CenteredLoader } from '../frame/controls/CenteredLoader.tsx'
import { DeferredGitReviewPanel } from '../shell/deferred/deferredFeatures.ts'
import type { GitReviewContext } from '../state/panels/panelState.ts'
import { useProject } from '../state/selectors/records.ts'
import type { GitReviewPanelProps } from './GitReviewPanel.tsx'
import { worktreeReviewProps } from './worktreeReviewProps.ts'

type Props = Pick<GitReviewPanelProps, 'hideToolbar' | 'compactHeaderActions'> & {
  gitPanelContext: GitReviewContext | null
  onClose: () => void
}

/**
 * Git review: the changes of a checkout, in a panel, a dock or a phone's page. Its state is reset for another
 * checkout.
 */
export function GitPanelContent({ gitPanelContext, onClose, ...looks }: Props) {
  const project = useProject(gitPanelContext?.projectId)
  if (!project) return null
  const worktreePath = gitPanelContext?.worktreePath
  return (
    <Suspense fallback={<CenteredLoader size="md" />}>
      <DeferredGitReviewPanel
        key={`${project.id}:${worktreePath ?? ''}`}
        project={project}
        {...looks}
        {...(worktreePath && worktreeReviewProps(project, worktreePath, onClose))}
      />
    </Suspense>
  )
}
