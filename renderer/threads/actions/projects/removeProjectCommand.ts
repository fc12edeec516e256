import type { Project } from '../../../contracts/records/projects/project.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { t } from '../../../frame/text/t.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import { removeProjectOptimistically } from '../../../remote/catalog/optimisticRemovals.ts'
import { runKeyedAction } from '../../../remote/keyedActions.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { forgetProjectPanels } from './forgetProjectPanels.ts'

export const projectRemovalKey = (projectId: string) => `project:remove:${projectId}`

/** Asks first: the project's threads go with it. Says itself what failed. */
export async function removeProjectCommand(project: Project): Promise<void> {
  const isConfirmed = await askToConfirm({
    title: t('Remove {name}', { name: project.name }),
    body: t('The project and its threads are removed. Its folder and files stay.'),
    confirmLabel: t('Remove project'),
  })
  if (!isConfirmed) return
  const host = hostAdapterFor(project)
  const write = async () => host?.runProjectCommand({ kind: 'remove', projectId: host.hostId })
  await runKeyedAction(projectRemovalKey(project.id), () => removeProjectOptimistically(project, write)).then(
    () => forgetProjectPanels(project.id),
    reportCommandFailure,
  )
}
