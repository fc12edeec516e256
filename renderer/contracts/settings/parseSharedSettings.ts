import { MCP_SECRET_MASK } from '../records/extensions/mcpSecrets.ts'
import { isRecord } from '../helpers/isRecord.ts'
import * as z from 'zod'
import { parseMachineKey } from '../helpers/machineKey.ts'
import { parseUrl } from '../helpers/parseUrl.ts'
import { AgentProfileSchema } from '../records/agents/agentProfile.ts'
import { McpServerConfigSchema } from '../records/extensions/mcpServer.ts'
import { WorkspaceSchema } from '../records/projects/project.ts'
import { parseCrewList } from './crewList.ts'
import { MachineOverridesSchema } from './machineSettings.ts'
import { migrateSharedSettings, type MigratedSettings } from './migrateSharedSettings.ts'
import { parseSettingsKeyByKey, validEntries, validItems } from './parseSettingsKeyByKey.ts'
import { MemorySettingsSchema } from './settingsGroups.ts'
import { DEFAULT_SHARED_SETTINGS, SharedSettingsSchema, type SharedSettings } from './sharedSettings.ts'

/**
 * Returns a complete settings document for any stored value, even one that is old, edited by hand or
 * truncated. Never throws, and keeps every valid part.
 */
export function parseSharedSettings(stored: unknown): SharedSettings {
  return parseSharedSettingsWithFlags(stored).settings
}

export function parseSharedSettingsWithFlags(storedValue: unknown): MigratedSettings {
  const stored = stripMcpServerUrlCredentials(storedValue)
  const settings = parseSettingsKeyByKey<SharedSettings>(
    SharedSettingsSchema.shape,
    DEFAULT_SHARED_SETTINGS,
    stored,
  )
  if (!isRecord(stored)) return { settings, acpAliasMigrated: false }
  return migrateSharedSettings(
    {
      ...settings,
      // Users have created these entries, and would have to create them again. So an invalid one must not
      // discard the others.
      agentInstances: validEntries(AgentProfileSchema, stored.agentInstances),
      mcpServers: validItems(McpServerConfigSchema, stored.mcpServers),
      workspaces: validItems(WorkspaceSchema, stored.workspaces),
      machineSettings: validEntries(
        MachineOverridesSchema,
        stored.machineSettings,
        (key) => parseMachineKey(key) !== undefined,
      ),
      crews: parseCrewList(stored.crews),
      wslCrews: validEntries(storedCrewList, stored.wslCrews, (distro) => distro !== ''),
      memory: parseSettingsKeyByKey(
        MemorySettingsSchema.shape,
        DEFAULT_SHARED_SETTINGS.memory,
        stored.memory,
      ),
    },
    stored,
  )
}

const storedCrewList = z.unknown().transform(parseCrewList)

/**
 * Removes credentials from the URLs of MCP servers. Older versions allowed them there, but they would be
 * visible wherever the URL is shown.
 */
export function stripMcpServerUrlCredentials(stored: unknown): unknown {
  if (!isRecord(stored) || !Array.isArray(stored.mcpServers)) return stored
  return { ...stored, mcpServers: stored.mcpServers.map(stripServerUrl) }
}

function stripServerUrl(server: unknown): unknown {
  if (!isRecord(server) || !isRecord(server.transport)) return server
  const { type, url: address } = server.transport
  const url =
    (type === 'http' || type === 'sse') && typeof address === 'string' ? parseUrl(address) : undefined
  if (!url) return server
  url.username = ''
  url.password = ''
  url.hash = ''
  // Parsing the URL has percent-encoded the masks that replace secrets. Restore them, because they are only
  // recognized in their original form.
  const href = url.href.replaceAll(encodeURIComponent(MCP_SECRET_MASK), MCP_SECRET_MASK)
  return { ...server, transport: { ...server.transport, url: href } }
}
