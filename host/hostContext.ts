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

/** What every module of the host is given. Modules reach each other only through this. */
export type HostContext = {
  /** Where the host keeps its files; a module makes its own folder below it. */
  readonly dataDir: string
  readonly appVersion: string
  /** Folders in which agents are looked for, in the form of PATH. */
  readonly agentPath: string
  readonly store: Store
  /** The rows of projects and threads. */
  readonly catalog: Catalog
  /** The user's settings document. */
  readonly settings: SettingsStore
  /** Keys and tokens. They never go into settings, answers, events or the log. */
  readonly secrets: SecretStore
  /** The user's MCP servers as agents get them, and the sign-ins to all such servers. */
  readonly mcp: McpService
  /** The tabs of the browser that windows and mirrors of this host show. */
  readonly browser: EmbeddedBrowser
  /** Android devices, lent to threads. */
  readonly devices: DeviceSessions
  /** Who is paired with this host. */
  readonly sessions: Sessions
  /** What connected clients are told. */
  readonly events: EventHub
  /** What modules tell each other. */
  readonly signals: HostSignals
  readonly log: HostLog
}

/** One line on standard error. Never pass prompts, tokens, environment values or file contents. */
export type HostLog = (area: string, message: string) => void
