import type { EmbeddedBrowser } from './browser/embeddedBrowser.ts'
import type { DeviceSessions } from './devices/deviceSessions.ts'
import type { EventHub } from './events/eventHub.ts'
import type { HostSignals } from './hostSignals.ts'
import type { Sessions } from './http/sessions.ts'
import type { McpService } from './mcp/mcpService.ts'
import type { SecretStore } from './secrets/secretStore.ts'
import type { SettingsStore } from './settings/settingsStore.ts'
import type { Catalog } from './store/catalog.ts'
import type { Store } from './store/openStore.ts'

/** The shared services of the host, passed to every module. Modules only reach each other through these. */
export type HostContext = {
  /** The host's data folder. Modules create their own folders inside. */
  readonly dataDir: string
  readonly appVersion: string
  /** The folders in which to look for agents and for programs such as `gh`, in the format of PATH. */
  readonly agentPath: string
  readonly store: Store
  /** The stored projects and threads. */
  readonly catalog: Catalog
  readonly settings: SettingsStore
  /** Keys and tokens. Never put these into settings, answers, events or the log. */
  readonly secrets: SecretStore
  /** The user's MCP servers in the form that agents need, and the sign-ins to all MCP servers. */
  readonly mcp: McpService
  /** The embedded browser's tabs, which windows and remote clients show. */
  readonly browser: EmbeddedBrowser
  /** Android devices that threads can use. */
  readonly devices: DeviceSessions
  /** The clients paired with this host. */
  readonly sessions: Sessions
  /** Publishes events to connected clients. */
  readonly events: EventHub
  /** Signals between modules. */
  readonly signals: HostSignals
  readonly log: HostLog
}

/** Writes a line to standard error. Never pass prompts, tokens, environment values or file contents. */
export type HostLog = (area: string, message: string) => void
