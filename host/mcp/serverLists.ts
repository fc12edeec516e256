import { isDeepStrictEqual } from 'node:util'
import { lazy } from '../../renderer/contracts/kit.ts'
import {
  hasMaskedSecrets,
  isMaskOf,
  maskMcpSecrets,
  unmaskMcpSecrets,
} from '../../renderer/contracts/records/extensions/mcpSecrets.ts'
import {
  McpServerConfigSchema,
  type McpServerConfig,
} from '../../renderer/contracts/records/extensions/mcpServer.ts'
import type {
  McpServerScope,
  McpServersCommand,
} from '../../renderer/contracts/records/extensions/mcpSettings.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { saveSettings } from '../settings/saveSettings.ts'
import { keepSecrets, requireSecrets, withSecrets } from './serverSecrets.ts'

/*
 * The MCP servers of the user and of each project. Secrets are masked when stored in the lists, and when sent
 * to clients.
 */

type Entries = NonNullable<Project['mcpServers']>
const USER = { kind: 'global' } as const

/**
 * Contains only what is needed to store a server's secrets. Even servers that can't be used have some, such
 * as one whose name is no longer allowed.
 */
const SecretHolderSchema = lazy(() => McpServerConfigSchema.pick({ id: true, transport: true }))

/**
 * Returns the MCP servers of the user or of a project, including their secrets. If a secret can't be read,
 * for example because the secret store is locked, a mask takes its place.
 */
export function mcpServersIn(host: HostContext, scope: McpServerScope): McpServerConfig[] {
  return withSecrets(host, scope, readable(entriesIn(host, scope)))
}

/** Returns a server with all its secrets, so that it can be used. */
export function requireMcpServer(
  host: HostContext,
  scope: McpServerScope,
  serverId: string,
): McpServerConfig {
  const server = mcpServersIn(host, scope).find(({ id }) => id === serverId)
  if (server) return requireSecrets(host, server)
  throw notFound('This MCP server no longer exists.')
}

export function runMcpServersCommand(host: HostContext, command: McpServersCommand): void {
  switch (command.kind) {
    case 'upsert':
      return put(host, command.scope, unmaskedServer(host, command.server, command.scope))
    case 'remove':
      return remove(host, command.scope, command.serverId)
    case 'move': {
      const server = requireMcpServer(host, command.source, command.serverId)
      put(host, command.destination, server)
      if (isDeepStrictEqual(command.source, command.destination)) return
      return remove(host, command.source, command.serverId)
    }
    default:
      return command satisfies never
  }
}

/**
 * Replaces the masks in a server with its stored secrets. Clients only get masks, and send these back. If the
 * secrets can't be read at the moment, the server may keep its masks, but only if it stays in the same list,
 * and its secrets still go to the same program or host.
 */
export function unmaskedServer(
  host: HostContext,
  server: McpServerConfig,
  list?: McpServerScope,
): McpServerConfig {
  if (!hasMaskedSecrets(server)) return server
  const known = allLists(host).flatMap((each) => mcpServersIn(host, each))
  const unmasked = unmaskMcpSecrets(server, known)
  if (unmasked) return unmasked
  const stored = list && readable(entriesIn(host, list))
  if (stored?.some((each) => isMaskOf(server, each))) return server
  host.secrets.requireReadable()
  const message = `Enter the hidden values of "${server.name}" again: they were entered for another command or address.`
  throw new HostError(422, 'mcp_secret_missing', message)
}

/**
 * Prepares a list of MCP servers from a client for storage. Entries that aren't valid servers are kept, too.
 */
export function storableEntries<T extends object>(
  host: HostContext,
  list: McpServerScope,
  entries: readonly T[],
): T[] {
  const unmasked = entries.map((entry) => {
    const server = McpServerConfigSchema.safeParse(entry).data
    return server ? { ...entry, ...unmaskedServer(host, server, list) } : entry
  })
  return withSecretsApart(host, list, unmasked)
}

/**
 * Moves secrets from the lists of MCP servers to the secret store. Earlier versions kept them in the lists.
 * Returns whether there were any.
 */
export function moveSecretsToStore(host: HostContext): boolean {
  const isOpen = (entry: unknown) => {
    const holder = SecretHolderSchema.safeParse(entry).data
    return holder !== undefined && !isDeepStrictEqual(holder, maskMcpSecrets(holder))
  }
  const open = allLists(host).filter((list) => entriesIn(host, list).some(isOpen))
  for (const list of open) host.store.transaction(() => write(host, list, entriesIn(host, list)))
  return open.length > 0
}

function withSecretsApart<T extends object>(
  host: HostContext,
  list: McpServerScope,
  entries: readonly T[],
): T[] {
  const holders = entries.map((entry) => SecretHolderSchema.safeParse(entry).data)
  keepSecrets(
    host,
    list,
    holders.filter((holder) => holder !== undefined),
  )
  return entries.map((entry, index) => {
    const holder = holders[index]
    return holder ? { ...entry, transport: maskMcpSecrets(holder).transport } : entry
  })
}

export function maskedEntries(entries: Entries): Entries {
  return entries.map((entry) => {
    const server = McpServerConfigSchema.safeParse(entry).data
    // Keep invalid entries, but without details. Clients that get one refuse to change the list. Otherwise,
    // they would send the list back without this entry, which would delete it.
    return server ? maskMcpSecrets(server) : { id: entry.id, name: entry.name }
  })
}

export const allLists = ({ catalog }: HostContext): McpServerScope[] => [
  USER,
  ...catalog.projects().map(({ id }) => ({ kind: 'project', projectId: id }) as const),
]

const readable = (entries: readonly unknown[] = []) =>
  entries.flatMap((entry) => McpServerConfigSchema.safeParse(entry).data ?? [])

function entriesIn({ settings, catalog }: HostContext, scope: McpServerScope): Entries {
  if (scope.kind === 'global') return settings.read().mcpServers
  const project = catalog.project(scope.projectId)
  if (!project) throw notFound('This project no longer exists.')
  return project.mcpServers ?? []
}

function put(host: HostContext, scope: McpServerScope, server: McpServerConfig): void {
  const entries = entriesIn(host, scope)
  const isTaken = entries.some(
    ({ id, name }) => id !== server.id && name.toLowerCase() === server.name.toLowerCase(),
  )
  if (isTaken) {
    const message = `This list already has an MCP server called "${server.name}".`
    throw new HostError(409, 'mcp_server_exists', message)
  }
  const isKnown = entries.some(({ id }) => id === server.id)
  write(
    host,
    scope,
    isKnown ? entries.map((entry) => (entry.id === server.id ? server : entry)) : [...entries, server],
  )
}

function remove(host: HostContext, scope: McpServerScope, serverId: string): void {
  const entries = entriesIn(host, scope)
  write(
    host,
    scope,
    entries.filter(({ id }) => id !== serverId),
  )
}

function write(host: HostContext, scope: McpServerScope, changed: Entries): void {
  const { settings, catalog, events, store } = host
  const entries = withSecretsApart(host, scope, changed)
  if (scope.kind === 'global')
    return saveSettings(host, { ...settings.read(), mcpServers: entries as McpServerConfig[] })
  // Save the list even if it is empty. If a project had no list at all, desktop windows would keep showing
  // the old one.
  catalog.saveProject({ ...catalog.project(scope.projectId)!, mcpServers: entries })
  store.afterCommit(() => events.publish({ type: 'remote-projects-changed' }))
}
