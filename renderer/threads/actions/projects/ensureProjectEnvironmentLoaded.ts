import { machineKeyOf } from '../../../contracts/helpers/machineKey.ts'
import { t } from '../../../frame/text/t.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { ports } from '../../ports.ts'
import { isFullyOnThisHost } from '../worktrees/isOnThisHost.ts'

const loads = new Map<string, Promise<unknown>>()

/** Resolves once it is known what a project's machine offers. A load that failed is tried again by the next call. */
export async function ensureProjectEnvironmentLoaded(projectId: string): Promise<void> {
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  if (!project) throw new Error(t('remote.project.notFound'))
  if (isFullyOnThisHost(project)) return
  const key = `${projectId}\0${machineKeyOf(project.location)}`
  let load = loads.get(key)
  if (!load) {
    load = ports.loadProjectEnvironment(project)
    loads.set(key, load)
    load.catch(() => loads.delete(key))
  }
  await load
}
