import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { projectRemoteThread, remoteThreadId } from '../../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { startRemoteServerEventStream } from '../../../remote/connect/eventSocket.ts'
import { findRemoteServer } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { installRemoteThreadHistory } from './installRemoteThreadHistory.ts'
import { beginOpeningRemoteThread } from './closeRemoteThread.ts'
import { loadAgentSlashCommands } from '../../../remote/browserClient/loadAgentSlashCommands.ts'

type OpenRemoteThreadOptions = {
  focus?: boolean
  quiet?: boolean
  signal?: AbortSignal
  /** Called if the host has no such thread. */
  onAbsent?: () => void
}

/**
 * Opens a thread of a paired host by the id that it has there, even if no list contains the thread yet.
 * Resolves false if that failed.
 */
export async function openRemoteThread(
  key: string,
  hostThreadId: string,
  { focus = true, quiet = false, signal, onAbsent }: OpenRemoteThreadOptions = {},
): Promise<boolean> {
  const isNewest = beginOpeningRemoteThread()
  const threadId = remoteThreadId(key, hostThreadId)
  const outcome = await installRemoteThreadHistory(
    { id: threadId, remoteServerId: key, remoteId: hostThreadId },
    signal ? { signal } : {},
  )
  const server = findRemoteServer(remoteServers.getState(), key)
  if (outcome.kind !== 'installed' || !server) {
    if (outcome.kind === 'absent') onAbsent?.()
    const isWorthTelling = outcome.kind === 'failed' || outcome.kind === 'offline'
    if (isNewest() && isWorthTelling && !quiet) {
      showFailure(outcome.error, { title: t("The thread couldn't be opened.") })
    }
    return false
  }
  const { thread } = outcome.hostSnapshot
  // Ignore errors, because the composer works without slash commands.
  ignoreFailure(loadAgentSlashCommands(key, thread.agentKind))
  await startRemoteServerEventStream(server)
  if (!isNewest()) return !focus
  const openThread = { desktopId: key, threadId: hostThreadId, thread: projectRemoteThread(key, thread) }
  remoteServers.setState({ openThread })
  if (focus) useAppStore.getState().openThread(threadId)
  return true
}
