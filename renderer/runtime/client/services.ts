/*
 * Turns method calls into HTTP requests to a host and the JSON answers into typed records. Methods
 * that return something give the inherited `ask` a path, a schema and a label, plus a body if they
 * send one; those that return nothing use `tell`. The class adds no state of its own, and its
 * calls need no particular order. Some methods do more with the answer: they unwrap a single
 * field, replace a 404 by defaults, or refuse a result whose kind differs from the request's.
 */
import { lazy } from '../../contracts/kit.ts'
import * as z from 'zod'
import {
  AgentProfilesAnswerSchema,
  type AgentProfileCommand,
  type AgentProfilesAnswer,
} from '../../contracts/records/agents/agentProfileCommand.ts'
import {
  AgentVisionAnswerSchema,
  type AgentVisionSnapshot,
} from '../../contracts/records/threads/agentVision.ts'
import {
  DEFAULT_HOST_CAPABILITIES,
  HostCapabilitiesSchema,
  type HostCapabilities,
} from '../../contracts/records/hosts/hostCapabilities.ts'
import { HostUpdateStateSchema, type HostUpdateState } from '../../contracts/records/hosts/hostUpdate.ts'
import type { McpServerConfig } from '../../contracts/records/extensions/mcpServer.ts'
import {
  McpServerOperationResultSchema,
  McpServersAnswerSchema,
  type McpServerOperation,
  type McpServerOperationResultOf,
  type McpServersCommand,
} from '../../contracts/records/extensions/mcpSettings.ts'
import type { MemoryCommand } from '../../contracts/records/extensions/memory.ts'
import {
  MemoryCatalogResultSchema,
  MemorySyncResultSchema,
  type MemoryCatalogResult,
  type MemorySyncResult,
} from '../../contracts/records/extensions/memoryCatalog.ts'
import {
  ProfileCoreStatsSchema,
  ProfileDevicesSchema,
  ProfileIdentityUpdateSchema,
  ProfileTokenStatsSchema,
  type ProfileCoreStats,
  type ProfileDevices,
  type ProfileIdentity,
  type ProfileIdentityUpdate,
  type ProfileStatsRequest,
  type ProfileTokenStats,
  type UsageEvent,
} from '../../contracts/records/usage/profile.ts'
import {
  ProviderUsageAnswerSchema,
  type ProviderUsageAnswer,
} from '../../contracts/records/usage/usageSnapshot.ts'
import type { BrowserCommand } from '../../contracts/wire/browserCommand.ts'
import { BrowserMirrorStateSchema, type BrowserMirrorState } from '../../contracts/wire/frames.ts'
import { apiPath, withQuery } from './apiPath.ts'
import { RemoteRequestError } from './errors.ts'
import { HostNotes } from './notes.ts'
import { TIME_LIMITS } from './timeLimits.ts'

/**
 * The object is loose, so further fields beside `capabilities` don't make the answer invalid.
 * describeHost drops them by returning that one field.
 */
const HostDescriptionSchema = lazy(() => z.looseObject({ capabilities: HostCapabilitiesSchema }))
/**
 * Shared by browserState and browserCommand, which both return only the `state` inside.
 */
const BrowserAnswerSchema = lazy(() => z.looseObject({ state: BrowserMirrorStateSchema }))

/**
 * Requests for everything that a host does besides running threads, such as updates, usage, settings, memory
 * and profiles.
 */
export class HostServices extends HostNotes {
  hostUpdateState(): Promise<HostUpdateState> {
    return this.ask({ path: '/api/host-update', record: HostUpdateStateSchema, label: 'host update' })
  }

  /**
   * The answer has the same record as hostUpdateState, so a caller can replace the state it holds
   * without asking again.
   */
  checkHostUpdate(): Promise<HostUpdateState> {
    const path = '/api/host-update/check'
    return this.ask({ method: 'POST', path, body: {}, record: HostUpdateStateSchema, label: 'host update' })
  }

  /**
   * Resolves without a state. A caller who wants to know how the update stands has to ask
   * hostUpdateState afterwards.
   */
  installHostUpdate(): Promise<void> {
    return this.tell({ path: '/api/host-update/install', body: {} })
  }

  async describeHost(): Promise<HostCapabilities> {
    const path = '/api/host/describe'
    try {
      // The `await` has to stay inside the `try`. If the promise were returned directly, its
      // rejection would bypass the `catch` and a 404 would reach the caller.
      return (await this.ask({ path, record: HostDescriptionSchema, label: 'host describe' })).capabilities
    } catch (error) {
      // Only a 404 means that the host doesn't know this route. Other failures, such as a 500, are
      // thrown on, so that a temporary problem isn't mistaken for missing features. The constant
      // itself is returned and not a copy, so callers must not modify it.
      if (error instanceof RemoteRequestError && error.status === 404) return DEFAULT_HOST_CAPABILITIES
      throw error
    }
  }

  providerUsage(): Promise<ProviderUsageAnswer> {
    return this.ask({
      path: '/api/provider-usage',
      record: ProviderUsageAnswerSchema,
      label: 'provider usage',
    })
  }

  async browserState(): Promise<BrowserMirrorState> {
    const path = '/api/browser/state'
    return (await this.ask({ path, record: BrowserAnswerSchema, label: 'browser state' })).state
  }

  async browserCommand(command: BrowserCommand): Promise<BrowserMirrorState> {
    // Without `as const` the type of `method` would widen to `string` when the object is spread
    // into the request below.
    const request = { method: 'POST', path: '/api/browser/command', body: command } as const
    // The state comes with the answer to the command, so no browserState call has to follow.
    return (await this.ask({ ...request, record: BrowserAnswerSchema, label: 'browser state' })).state
  }

  /**
   * Returns what the thread's agent sees on the screen. Undefined if the agent controls neither the computer
   * nor a browser page.
   */
  agentVision(
    threadId: string,
    preview = true,
    signal?: AbortSignal,
  ): Promise<AgentVisionSnapshot | undefined> {
    // `preview` is sent as a query parameter and is on unless the caller turns it off. `signal`
    // goes to `ask` unchanged; no other method here lets its caller pass one.
    const path = withQuery(apiPath`/api/threads/${threadId}/agent-vision`, { preview })
    return this.ask({ path, signal, record: AgentVisionAnswerSchema, label: 'agent vision' })
  }

  async mcpServers(): Promise<McpServerConfig[]> {
    const path = '/api/settings/mcp-servers'
    return (await this.ask({ path, record: McpServersAnswerSchema, label: 'MCP settings' })).servers
  }

  /** Changes the user's MCP servers, and returns all of them. */
  async commandMcpServers(command: McpServersCommand): Promise<McpServerConfig[]> {
    const request = { method: 'POST', path: '/api/settings/mcp-servers/command', body: command } as const
    const label = 'MCP settings command'
    return (await this.ask({ ...request, record: McpServersAnswerSchema, label })).servers
  }

  /**
   * The type parameter ties the result to the operation: a caller that passes an `oauth-status`
   * operation gets the result type of `oauth-status`, without having to narrow it.
   */
  async operateMcpServer<Operation extends McpServerOperation>(
    operation: Operation,
  ): Promise<McpServerOperationResultOf<Operation>> {
    const result = await this.ask({
      method: 'POST',
      path: '/api/settings/mcp-servers/operation',
      body: operation,
      record: McpServerOperationResultSchema,
      // The user configures how long an MCP server may take, so a slow answer doesn't mean that the host is
      // unreachable.
      timeoutMs: TIME_LIMITS.long,
      label: 'MCP settings operation',
    })
    // The schema accepts the result of any operation, so an `oauth-clear` result would pass as the
    // answer to `oauth-status`. This comparison is what justifies the cast below. The error is a
    // plain one without a status, and the host has answered by then, so the operation may have
    // taken effect.
    if (result.kind !== operation.kind) throw new Error('MCP operation response mismatch.')
    return result as McpServerOperationResultOf<Operation>
  }

  async agentProfiles(): Promise<AgentProfilesAnswer['profiles']> {
    const path = '/api/settings/agent-profiles'
    return (await this.ask({ path, record: AgentProfilesAnswerSchema, label: 'agent profiles' })).profiles
  }

  /**
   * Returns the whole answer, whereas agentProfiles picks `profiles` out of the same record.
   */
  commandAgentProfiles(command: AgentProfileCommand): Promise<AgentProfilesAnswer> {
    return this.ask({
      method: 'POST',
      path: '/api/settings/agent-profiles/command',
      body: command,
      record: AgentProfilesAnswerSchema,
      label: 'agent profiles command',
    })
  }

  async memoryCatalog(command: MemoryCommand): Promise<MemoryCatalogResult> {
    const result = await this.ask({
      method: 'POST',
      path: '/api/memory/catalog',
      body: command,
      record: MemoryCatalogResultSchema,
      label: 'memory catalog',
    })
    // A `status` result is valid by the schema even if the command was `dream`, so the action is
    // compared as well. The return type still covers all actions, and callers have to look at
    // `action` before they use the rest.
    if (result.action === command.action) return result
    throw new Error('Memory catalog response mismatched its request.')
  }

  /**
   * Sends what agents have remembered on other machines to the host, which merges it and returns the result.
   */
  memorySync(state: unknown): Promise<MemorySyncResult> {
    // The state goes out as it was given: its type is `unknown` and nothing here inspects it. Only
    // the merged result is checked against a schema.
    return this.ask({
      method: 'POST',
      path: '/api/memory/sync',
      body: state,
      record: MemorySyncResultSchema,
      label: 'memory sync',
    })
  }

  profileDevices(): Promise<ProfileDevices> {
    return this.ask({
      path: '/api/profile/devices',
      record: ProfileDevicesSchema,
      label: 'profile devices',
    })
  }

  profileCoreStats(request: ProfileStatsRequest): Promise<ProfileCoreStats> {
    return this.ask({
      method: 'POST',
      path: '/api/profile/core-stats',
      body: request,
      record: ProfileCoreStatsSchema,
      label: 'profile stats',
    })
  }

  /**
   * Takes the same request as profileCoreStats but is a separate call, so a caller can show either
   * result as soon as it arrives.
   */
  profileTokenStats(request: ProfileStatsRequest): Promise<ProfileTokenStats> {
    return this.ask({
      method: 'POST',
      path: '/api/profile/token-stats',
      body: request,
      record: ProfileTokenStatsSchema,
      label: 'profile token stats',
    })
  }

  setProfileIdentity(identity: ProfileIdentity): Promise<ProfileIdentityUpdate> {
    return this.ask({
      method: 'POST',
      path: '/api/profile/identity',
      body: identity,
      record: ProfileIdentityUpdateSchema,
      label: 'profile identity',
    })
  }

  /**
   * The list is wrapped in an object and sent as it is, even if it is empty. Nothing here
   * remembers which events were sent, so calling this again with the same list sends them again.
   */
  appendUsageEvents(events: readonly UsageEvent[]): Promise<void> {
    return this.tell({ path: '/api/profile/usage-events', body: { events } })
  }
}
