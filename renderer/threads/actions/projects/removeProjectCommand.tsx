import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { isThreadAtWork } from '../../../contracts/records/threads/thread.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { NamedList } from '../../../frame/controls/NamedList.tsx'
import { t } from '../../../frame/text/t.ts'
import { isOnlyHost } from '../../../projects/machines/machine.ts'
import { projectEnvironmentLabel } from '../../../projects/machines/useProjectMachines.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import { removeProjectOptimistically } from '../../../remote/catalog/optimisticRemovals.ts'
import { runKeyedAction } from '../../../remote/keyedActions.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { hostUnreachableError } from '../../../runtime/client/errors.ts'
import { seenNow } from '../../../runtime/connections/seenNow.ts'
import { useAppStore } from '../../../state/app/store.ts'
import {
  endFolderPrograms,
  listFolderPrograms,
  stoppedPrograms,
} from '../../../terminal/shell/folderPrograms.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { sendUntilReached } from '../outcomes/sendUntilReached.ts'
import { withTimeLimit } from '../outcomes/withTimeLimit.ts'
import { forgetProjectPanels } from './forgetProjectPanels.ts'

export const projectRemovalKey = (projectId: string) => `project:remove:${projectId}`

/** Asks the user, listing what ends with the project, and then removes it. Shows an error if that fails. */
export async function removeProjectCommand(project: Project): Promise<void> {
  const [{ working, waiting, schedules }, programs] = await Promise.all([
    findWork(project),
    withTimeLimit(listFolderPrograms(project.location), PATIENCE_MS).catch(() => undefined),
  ])
  const { servers } = remoteServers.getState()
  const isConfirmed = await askToConfirm({
    title: t('Remove {name}', { name: project.name }),
    body: (
      <div className="flex flex-col gap-2 wrap-anywhere">
        <p>{t('The project and its threads will be removed. Its folder and files are kept.')}</p>
        {/* Some lists show a project that is on several machines as one. */}
        {servers.length > 0 && !isOnlyHost(servers) && (
          <p>{t('Machine: {machine}', { machine: projectEnvironmentLabel(project) })}</p>
        )}
        <NamedList heading={t('Agents that are still working and will be stopped')} names={working} />
        {programs ? (
          <NamedList heading={stoppedPrograms()} names={programs.map(({ name }) => name)} />
        ) : (
          <p>{t("The host isn't responding. If a program is still running, it will be stopped.")}</p>
        )}
        <NamedList heading={t('Threads with unsent messages')} names={waiting} />
        <NamedList heading={t('Schedules that will fail')} names={schedules} />
      </div>
    ),
    confirmLabel: t('Remove project'),
  })
  if (!isConfirmed) return
  const seen = seenNow()(project.remoteServerId)
  // Retries use the same id, because the host may have removed the project before its answer got lost.
  const commandId = crypto.randomUUID()
  const write = () =>
    sendUntilReached(async () => {
      const host = hostAdapterFor(project)
      if (!host) throw hostUnreachableError()
      await host.runProjectCommand({ kind: 'remove', projectId: host.hostId, ...seen }, { commandId })
    })
  await runKeyedAction(projectRemovalKey(project.id), () => removeProjectOptimistically(project, write)).then(
    () => {
      void endFolderPrograms(programs ?? [])
      forgetProjectPanels(project.id)
    },
    reportCommandFailure,
  )
}

/**
 * After this time, ask the user whether to remove the project, even if the host hasn't listed yet what is
 * still running in it.
 */
const PATIENCE_MS = 3000

async function findWork({ id: projectId }: Project): Promise<ProcedureResult<'listWorkOfProject'>> {
  try {
    return await withTimeLimit(callHost('listWorkOfProject', { projectId }), PATIENCE_MS)
  } catch {
    // Older hosts can't list which agents are working, and others may answer too late, so use what this
    // window knows.
    const { threads } = useAppStore.getState()
    const working = threads.filter((thread) => thread.projectId === projectId && isThreadAtWork(thread))
    return { working: working.map(({ title }) => title), waiting: [], schedules: [] }
  }
}
