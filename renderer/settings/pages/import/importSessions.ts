import { getHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import type { ImportableSession } from '../../../contracts/procedures/groups/sessionImport.ts'
import { declaresCapability } from '../../../contracts/records/hosts/hostEnvironment.ts'
import { projectLocationPath } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { readSharedSettings } from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { hostAdapterForConnection } from '../../../remote/adapters/hostAdapterFor.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isOutcomeUncertainError } from '../../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { reportCommandFailure } from '../../../threads/actions/outcomes/reportCommandFailure.ts'
import type { HostConnectionAdapter } from '../../../threads/hostConnectionAdapter.ts'

/**
 * The running imports, keyed by host and session. Importing the same session again waits for the running
 * import.
 */
const runningImports = new Map<string, Promise<string | undefined>>()
/**
 * The ids of threads whose import may or may not have succeeded. A retry sends the same id, so that the host
 * creates at most one thread.
 */
const reservedThreadIds = new Map<string, string>()

type Request = {
  sessions: readonly ImportableSession[]
  fallbackProjectId?: string | undefined
  hostKey?: string | undefined
}

/** Creates a thread from each session, one after another. Each failure is shown to the user. */
export async function importSessions({
  sessions,
  fallbackProjectId,
  hostKey,
}: Request): Promise<{ imported: number; failed: number }> {
  const host = await reachImportingHost(hostKey).catch(reportCommandFailure)
  if (!host) return { imported: 0, failed: sessions.length }
  const counts = { imported: 0, failed: 0 }
  for (const session of sessions) {
    const claimKey = `${hostKey ?? ''}\0${session.path}`
    const running = runningImports.get(claimKey)
    if (running && (await running)) continue
    const { threads, projects } = useAppStore.getState()
    if (importedPaths(threads, hostKey).includes(session.path)) continue

    const onHost = projects.filter(({ remoteServerId }) => remoteServerId === hostKey)
    const project =
      onHost.find(({ location }) => projectLocationPath(location) === session.cwd) ??
      onHost.find(({ id }) => id === fallbackProjectId)
    const model = resolveImportModel(session, project, hostKey)
    const hostProjectId = project && host.adapter.hostProjectId(project.id)
    const work = importSessionAsThread(host, session, { claimKey, model, hostProjectId })
    runningImports.set(claimKey, work)
    counts[(await work) ? 'imported' : 'failed'] += 1
    runningImports.delete(claimKey)
  }
  if (counts.imported > 0) host.adapter.refreshCatalog()
  return counts
}

export function importedPaths(threads: readonly Thread[], hostKey: string | undefined): string[] {
  return threads.flatMap(
    ({ remoteServerId, config }) => (remoteServerId === hostKey && config.importedFrom?.path) || [],
  )
}

export const sessionTitle = ({ title, preview, providerSessionId }: ImportableSession): string =>
  title || preview || providerSessionId

type ImportingHost = { adapter: HostConnectionAdapter; resultMode: { result?: 'bounded' } }

async function reachImportingHost(hostKey: string | undefined): Promise<ImportingHost> {
  const adapter = hostAdapterForConnection(hostKey)
  if (!adapter) throw new Error(t("This machine isn't connected."))
  const descriptor = await adapter.withClient((client) => client.environment())
  if (!declaresCapability(descriptor, 'sessionImport'))
    throw new Error(t("This machine can't import sessions."))
  return {
    adapter,
    resultMode: declaresCapability(descriptor, 'projectCommandResults') ? { result: 'bounded' } : {},
  }
}

/** Returns the session's own model if the host still offers it, otherwise the user's default. */
function resolveImportModel(
  { agentKind, model }: ImportableSession,
  project: Project | undefined,
  hostKey: string | undefined,
): string {
  const offered =
    getHostAgentStatusLists(hostKey).windows.find(({ kind }) => kind === agentKind)?.capabilities.models ?? []
  const draft = project?.lastDraftConfig
  const remembered = draft?.agentKind === agentKind ? draft : readSharedSettings().providerConfigs[agentKind]
  const wanted = [model, remembered?.model].find((each) => offered.some(({ id }) => id === each))
  return wanted ?? offered[0]?.id ?? model ?? ''
}

/** Returns the new thread's id on the host, or undefined after a failure. */
async function importSessionAsThread(
  host: ImportingHost,
  session: ImportableSession,
  { claimKey, model, hostProjectId }: { claimKey: string; model: string; hostProjectId: string | undefined },
): Promise<string | undefined> {
  const { agentKind, path, providerSessionId } = session
  const wasReserved = reservedThreadIds.has(claimKey)
  const threadId = reservedThreadIds.get(claimKey) ?? crypto.randomUUID()
  const title = sessionTitle(session).split('\n')[0]!.slice(0, 120)
  try {
    const folder = session.cwdExists ? session.cwd : undefined
    if (!folder && !hostProjectId)
      throw new Error(t('“{title}” no longer has a folder. Choose a project for it.', { title }))
    if (!model) throw new Error(t('No model could be chosen for {agent}.', { agent: agentKind }))
    const projectId = folder ? await projectAt(host, folder) : hostProjectId!
    await host.adapter.withClient((client) =>
      client.sendThreadCommand({
        kind: 'import-session',
        threadId,
        projectId,
        agentKind,
        model,
        title,
        path,
        providerSessionId,
      }),
    )
  } catch (error) {
    const didArrive =
      wasReserved && error instanceof RemoteRequestError && error.code === 'thread_already_exists'
    if (!didArrive) {
      // If this attempt may have succeeded, the next one must use the same thread id. A definite failure
      // doesn't remove an id that is already stored, because an earlier attempt may have succeeded.
      if (isOutcomeUncertainError(error)) reservedThreadIds.set(claimKey, threadId)
      showFailure(error)
      return undefined
    }
  }
  reservedThreadIds.delete(claimKey)
  return threadId
}

/** Returns the project of a folder, and adds it if needed. */
async function projectAt({ adapter, resultMode }: ImportingHost, path: string): Promise<string> {
  const options = { ...resultMode, commandId: crypto.randomUUID() }
  const { project } = await adapter.withClient((client) =>
    client.projectCommand({ kind: 'add-existing', path }, options),
  )
  if (!project) throw new Error(t('remote.project.notFound'))
  return project.id
}
