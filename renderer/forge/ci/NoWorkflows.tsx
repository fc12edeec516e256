/*
 * Fills the place of the workflow list while it is empty: a loader during a read, the error with a
 * retry button after a failure, or a hint to add a workflow file.
 */
import { CloudOff, Workflow } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import type { GitHubActionsData } from './useGitHubActionsData.ts'

type Props = { data: Pick<GitHubActionsData, 'loadingWorkflows' | 'loadError' | 'refresh'> }

/** Says why there is no workflow to select: they are loading, failed to load, or the project has none. */
export function NoWorkflows({ data: { loadingWorkflows, loadError, refresh } }: Props) {
  // Loading is checked before the error, so that a retry shows the loader even if the last error
  // is still set.
  if (loadingWorkflows) return <CenteredLoader />
  if (!loadError) {
    return (
      <EmptyState
        icon={Workflow}
        title={t('No workflows')}
        description={t('Add a workflow file under .github/workflows to see its runs here.')}
      />
    )
  }
  return (
    <EmptyState icon={CloudOff} title={loadError}>
      <Button variant="secondary" onPress={refresh}>
        {t('Try again')}
      </Button>
    </EmptyState>
  )
}
