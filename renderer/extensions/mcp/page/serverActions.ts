import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { mergeEdit } from '../../../contracts/helpers/mergeEdit.ts'
import { formatMcpServersExport } from '../../../contracts/records/extensions/mcpJson.ts'
import type { McpProbeResult } from '../../../contracts/records/extensions/mcpProbe.ts'
import {
  hasMaskedSecrets,
  recipientOf,
  unmaskMcpSecrets,
} from '../../../contracts/records/extensions/mcpSecrets.ts'
import type { McpServerConfig, McpServerTransport } from '../../../contracts/records/extensions/mcpServer.ts'
import { rebaseChange } from '../../../contracts/settings/rebaseChange.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { t } from '../../../frame/text/t.ts'
import { offerUndo } from '../../../frame/toast/offerUndo.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import {
  inTurnOnList,
  loadMcpServers,
  removeMcpServerFromSource,
  revealMcpServers,
  updateMcpServerInSource,
  type McpServerSource,
} from '../mcpServerSource.ts'
import { offerRemovalFromAgents } from './offerRemovalFromAgents.ts'

/** Actions on the lists of a paired host. Without a project id, they use the user's list. */
export type McpRemoteActions = {
  oauth: {
    authenticated: (projectId: string | undefined, serverId: string) => boolean
    busy: (projectId: string | undefined, serverId: string) => boolean
    /** Resolves to whether the server is signed in afterwards. */
    authenticate: (projectId: string | undefined, server: McpServerConfig) => Promise<boolean>
    signOut: (projectId: string | undefined, server: McpServerConfig) => Promise<void>
  }
  upsert: (projectId: string | undefined, server: McpServerConfig) => Promise<void>
  remove: (projectId: string | undefined, serverId: string) => Promise<void>
  move: (source: string | undefined, destination: string | undefined, serverId: string) => Promise<void>
  probe: (projectId: string | undefined, serverId: string) => Promise<McpProbeResult>
}

type Save = {
  /** The server with the user's changes. */
  server: McpServerConfig
  destination: McpServerSource
  /** The server before the changes, and its list. Undefined for a new server. */
  edited?: { server: McpServerConfig; origin: McpServerSource } | undefined
  remoteActions?: McpRemoteActions | undefined
}

/** Saves a server. Returns whether the editor can close. Failures are shown to the user. */
export async function saveMcpServer({ server, destination, edited, remoteActions }: Save): Promise<boolean> {
  const origin = edited && edited.origin.project?.id !== destination.project?.id ? edited.origin : undefined
  try {
    if (remoteActions) {
      if (!origin) {
        const known = edited ? await loadMcpServers(destination) : []
        await remoteActions.upsert(destination.project?.id, keepOtherChanges(server, edited?.server, known))
      } else if (edited && formatMcpServersExport([server]) !== formatMcpServersExport([edited.server])) {
        toast.danger(t("A server can't be changed and moved in one step."), {
          description: t('Save your changes first, then choose another place for it.'),
        })
        return false
      } else await remoteActions.move(origin.project?.id, destination.project?.id, server.id)
      return true
    }
    await inTurnOnList(destination.project?.id, async () => {
      const [servers, former] = await Promise.all([
        loadMcpServers(destination),
        origin && loadMcpServers(origin),
      ])
      const saved = keepOtherChanges(server, edited?.server, former ?? servers)
      const isKnown = servers.some(({ id }) => id === saved.id)
      await destination.saveServers?.(
        isKnown ? servers.map((other) => (other.id === saved.id ? saved : other)) : [...servers, saved],
      )
    })
  } catch (error) {
    showFailure(error)
    return false
  }
  // The server is already saved in its new list. If removing it from the old one fails, it stays in both, and
  // the user sees the error.
  if (origin) await removeMcpServer(origin, server.id, undefined).catch(showFailure)
  return true
}

/** Merges the user's changes with those that were made elsewhere while the editor was open. */
function keepOtherChanges(
  server: McpServerConfig,
  edited: McpServerConfig | undefined,
  known: readonly McpServerConfig[],
): McpServerConfig {
  if (!edited) return server
  const stored = known.find(({ id }) => id === edited.id) ?? edited
  // The host refuses masked secrets if the user changes the command or address, because the stored secrets
  // would go to another recipient. So replace the masks with the secrets that the editor has loaded.
  const isMoved = recipientOf(server.transport) !== recipientOf(stored.transport)
  const latest = (isMoved && unmaskMcpSecrets(stored, [edited])) || stored
  // The editor doesn't change the disabled tools, so keep them.
  const { disabledTools } = edited
  const merged = mergeEdit(edited, { ...server, ...(disabledTools && { disabledTools }) }, latest)
  return { ...merged, transport: keepOtherPairs(server.transport, edited.transport, latest.transport) }
}

/** Merges a server's variables and headers one by one, because two devices may each have added one. */
function keepOtherPairs(
  mine: McpServerTransport,
  edited: McpServerTransport,
  latest: McpServerTransport,
): McpServerTransport {
  if (isSameData(mine, edited)) return latest
  if (mine.type !== edited.type || mine.type !== latest.type) return mine
  const rebased = rebaseChange(mine, edited, latest) as McpServerTransport
  // The arguments depend on each other, so don't merge them.
  const args = 'args' in mine && 'args' in edited && !isSameData(mine.args, edited.args) && mine.args
  return args ? ({ ...rebased, args } as McpServerTransport) : rebased
}

export function changeMcpServer(
  source: McpServerSource,
  serverId: string,
  change: (server: McpServerConfig) => McpServerConfig,
  remoteActions: McpRemoteActions | undefined,
): Promise<void> {
  return inTurnOnList(turnOf(source, serverId, remoteActions), async () => {
    if (!remoteActions) return updateMcpServerInSource(source, serverId, change)
    const server = (await loadMcpServers(source)).find(({ id }) => id === serverId)
    if (server) await remoteActions.upsert(source.project?.id, change(server))
  })
}

export function removeMcpServer(
  source: McpServerSource,
  serverId: string,
  remoteActions: McpRemoteActions | undefined,
): Promise<void> {
  return inTurnOnList(turnOf(source, serverId, remoteActions), () =>
    remoteActions
      ? remoteActions.remove(source.project?.id, serverId)
      : removeMcpServerFromSource(source, serverId),
  )
}

/**
 * Deletes an MCP server, and offers to undo that. A server can't be restored without its secrets, so if they
 * can't be read, the user has to confirm the deletion first.
 */
export async function deleteMcpServer(
  source: McpServerSource,
  server: McpServerConfig,
  remoteActions: McpRemoteActions | undefined,
): Promise<void> {
  const { id, name } = server
  const [revealed = server] = await revealMcpServers(source, [server]).catch(() => [])
  const comesBack = !hasMaskedSecrets(revealed)
  const question = {
    title: t('Delete {name}', { name }),
    body: t('“{label}” will be permanently deleted.', { label: name }),
    confirmLabel: t('Delete'),
  }
  if (!comesBack && !(await askToConfirm(question))) return
  await removeMcpServer(source, id, remoteActions)
  const askAboutAgents = () => {
    if (!remoteActions && !source.project) ignoreFailure(offerRemovalFromAgents(name))
  }
  if (!comesBack) return askAboutAgents()
  const undo = () => saveMcpServer({ server: revealed, destination: source, remoteActions })
  offerUndo(t('Removed {name}.', { name }), undo, { onDeclined: askAboutAgents })
}

/**
 * Returns the key of the queue for a change, because changes to the same list would overwrite each other. A
 * paired host changes each server separately, so there only changes to the same server have to wait.
 */
const turnOf = (
  { project }: McpServerSource,
  serverId: string,
  remoteActions: McpRemoteActions | undefined,
) => (remoteActions ? serverId : project?.id)
