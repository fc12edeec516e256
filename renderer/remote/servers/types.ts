import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { HostCapabilities } from '../../contracts/records/hosts/hostCapabilities.ts'
import type { HostUpdateState } from '../../contracts/records/hosts/hostUpdate.ts'
import type { Project, Workspace } from '../../contracts/records/projects/project.ts'
import type { ProjectCommand, ProjectCommandResult } from '../../contracts/records/projects/projectCommand.ts'
import type { SshConnection } from '../../contracts/records/hosts/sshConnection.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadCommand } from '../../contracts/records/threads/threadCommand.ts'
import type { ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import type { Scope } from '../../contracts/wire/scopes.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { CommandOptions } from '../../runtime/client/threads.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'

/** How a host is reached: directly, through an SSH tunnel of this desktop, or through another host. */
export type RemoteTransport =
  | { kind: 'direct' }
  | { kind: 'ssh'; connection: SshConnection }
  | {
      kind: 'environment'
      environmentId: string
      parent?: EnvironmentParentRef | undefined
      childDesktopId?: string
    }

/**
 * A host that this client is paired with. All data about it is stored under its `remoteServerConnectionKey`.
 */
export interface RemoteServer {
  /** Undefined for pairings from before the product was renamed. */
  connectionId?: string
  desktopId: string
  /**
   * The key under which the host's recent conversations are cached. Each pairing gets a new key, so that it
   * never uses the cache of an earlier one.
   */
  recentHistoryCacheId?: string
  /** The host's name in this client. If the user has renamed the host here, `remoteLabel` differs. */
  label: string
  remoteLabel?: string
  endpoint: string
  /** The host's access token, or empty. It is stored in the vault (see `vault/`), never with this record. */
  accessToken: string
  scopes: readonly Scope[]
  appVersion?: string
  platform?: 'win32' | 'darwin' | 'linux'
  hostMode?: string
  /** If undefined, the host is reached directly. */
  transport?: RemoteTransport
  /** The certificate that the host has to present. */
  certFingerprint?: string
  /**
   * The host's public key. It identifies the host reliably, because the host has proved that it has the
   * private key, while several machines may report the same `desktopId`.
   */
  hostKey?: string
  /** Distinguishes the host from copies of its data on other machines, which have the same `hostKey`. */
  hostPlace?: string
  browserForwardAvailable?: boolean
  memoryCatalogAvailable?: boolean
  hostCapabilities?: HostCapabilities
  /**
   * Whether the host no longer accepts this device. Its data was deleted here, and it has to be paired again.
   */
  isRefused?: boolean
}

export type RemoteServerStatus =
  | 'connecting'
  | 'online'
  /** The host can't be reached. Connecting is retried automatically. */
  | 'offline'
  /**
   * Something other than a lost connection, such as an expired session or an incompatible version. Retrying
   * alone rarely helps.
   */
  | 'error'

export interface RemoteAgentStatuses {
  /**
   * The agents that are installed on the host itself. Despite the name, that includes hosts with macOS or
   * Linux.
   */
  windows: AgentStatus[]
  wsl: AgentStatus[]
  detecting?: boolean
}

/** The live state of a host. Its projects and threads have the host's own ids. */
export interface RemoteServerRuntime {
  status: RemoteServerStatus
  /** Tells the user why the host is offline or has an error. */
  message?: string
  /** Whether the host no longer accepts this device. Only pairing it again helps. */
  isExpired?: true
  /**
   * The projects as the host last listed them. Views show the projects in the application store instead,
   * because events update those first.
   */
  projects: readonly Project[]
  threads: readonly Thread[]
  agentStatuses?: RemoteAgentStatuses
}

/** Maps connection keys to values. */
export type ByConnection<T> = Readonly<Record<string, T>>
/** Maps connection keys, and then the host's own project ids, to values. */
export type ByHostProject<T> = ByConnection<Readonly<Record<string, T>>>

/** The state that survives a reload. All windows of the page's origin share it. */
export interface StoredServersState {
  /** The paired hosts, in the order in which they were paired. */
  servers: readonly RemoteServer[]
  /** Projects that this client hides. */
  excludedProjectIds: ByConnection<readonly string[]>
  /** The workspace in which this client shows a host's project, or null for none. */
  projectWorkspaceIds: ByHostProject<string | null>
  /** Set if the user chose the project's workspace. */
  explicitProjectWorkspaceIds: ByHostProject<true>
  /** The workspaces of threads outside any folder, keyed by the thread's id in this client. */
  homeThreadWorkspaceIds: Readonly<Record<string, string>>
  hostWorkspaces: ByConnection<readonly Workspace[]>
  /** Names that the user gave to a host's projects in this client. */
  projectNameOverrides: ByHostProject<string>
  /** The projects that each host listed last. They are shown until the host is reached again. */
  lastKnownProjects: ByConnection<readonly Project[]>
}

/** The open thread of a host. The host's list of threads may not contain it yet. */
export interface OpenRemoteThread {
  /** The connection key of the host. */
  desktopId: string
  threadId: string
  thread: Thread
}

export interface LiveServersState {
  runtime: ByConnection<RemoteServerRuntime>
  hostUpdates: ByConnection<HostUpdateState>
  /**
   * The version to which a host is updating while it restarts. During that time, it isn't reconnected
   * automatically.
   */
  hostUpdateRestarts: ByConnection<string>
  openThread: OpenRemoteThread | null
  /** The host that the user has selected on this page of the browser client. */
  chosenDesktopId: string | null
  clientFactory: ClientFactory
  socketFactory: SocketFactory
}

export type ClientFactory = (endpoint: string, accessToken?: string) => RemoteHostClient
export type SocketFactory = (url: string) => Promise<WebSocket>

export interface PairingRequest {
  endpoint: string
  /** Either a whole pairing link or only its credential. */
  token: string
}

export type RefreshOptions = { includeAgentStatuses?: boolean }
export type ProjectCommandOptions = CommandOptions

/** `key` is a connection key unless noted otherwise. */
export interface RemoteServersActions {
  /** Loads the stored hosts. Concurrent callers share one read. */
  rehydrate: () => Promise<void>

  pairServer: (request: PairingRequest) => Promise<RemoteServer>
  pairSshServer: (connection: SshConnection) => Promise<RemoteServer>
  ensureStandaloneOwner: (attach: unknown) => Promise<RemoteServer>
  renameServer: (key: string, label: string) => void
  /**
   * Removes a host. If other machines are reached through it, this rejects unless `cascadeEnvironments` is
   * set, which removes them as well.
   */
  removeServer: (key: string, options?: { cascadeEnvironments?: boolean }) => Promise<void>
  listEnvironmentDependents: (key: string) => RemoteServer[]

  connectAll: (options?: { forceTransportReconnect?: boolean }) => Promise<void>
  verifyConnections: () => Promise<void>
  reconnectServer: (key: string, options?: { wakesEnvironment?: boolean }) => Promise<void>
  refreshServer: (key: string, options?: RefreshOptions) => Promise<void>
  /** Combines requests in quick succession into a single refresh. */
  scheduleServerRefresh: (key: string, options?: RefreshOptions) => void

  getHostUpdateState: (key: string) => Promise<HostUpdateState>
  checkHostUpdate: (key: string) => Promise<HostUpdateState>
  installHostUpdate: (key: string) => Promise<void>

  openRemoteThread: (
    key: string,
    hostThreadId: string,
    options?: { focus?: boolean; quiet?: boolean; signal?: AbortSignal },
  ) => Promise<boolean>
  closeRemoteThread: () => void
  loadAgentSlashCommands: (key: string, agentKind: string) => Promise<void>

  /** Runs work with a host's client, and updates the host's status accordingly. */
  withClient: <Result>(key: string, work: (client: RemoteHostClient) => Promise<Result>) => Promise<Result>
  sendThreadCommand: (key: string, command: ThreadCommand, options?: CommandOptions) => Promise<void>
  runProjectCommand: (
    key: string,
    command: ProjectCommand,
    options?: ProjectCommandOptions,
  ) => Promise<ProjectCommandResult>
  setRemoteProjectSynced: (key: string, hostProjectId: string, isSynced: boolean) => void
  clearProjectNameOverride: (key: string, hostProjectId: string) => void
  /** An empty path means the host's home folder. */
  browseHostDirectory: (key: string, path: string) => Promise<ProcedureResult<'browseHostDirectory'>>

  /** `saveClipboardImage` and `pickAndUploadFiles` resolve with the paths of the files on the host. */
  saveClipboardImage: (
    key: string,
    image: { threadId: string; extension: string; data: Uint8Array<ArrayBuffer> },
  ) => Promise<string>
  pickAndUploadFiles: (key: string, threadId: string) => Promise<string[]>

  /** `localImageUrl` and `imageRefUrl` return an empty text until the image is available. */
  localImageUrl: (key: string, hostPath: string) => string
  imageRefUrl: (key: string, ref: ToolImageRef) => string
  imageReadinessFor: (key: string) => ImageReadiness | undefined

  setClientFactory: (factory: ClientFactory) => void
  setSocketFactory: (factory: SocketFactory) => void
}

export type RemoteServersState = StoredServersState & LiveServersState
