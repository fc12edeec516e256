import * as z from 'zod'
import { flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { AgentEnvironmentSchema } from '../../records/agents/agentEnvironment.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import { McpAppDescriptorSchema } from '../../records/extensions/mcpApp.ts'
import { McpProbeResultSchema } from '../../records/extensions/mcpProbe.ts'
import {
  MCP_SERVER_NAME_PATTERN,
  McpServerConfigSchema,
  McpServerTransportSchema,
} from '../../records/extensions/mcpServer.ts'
import { defineProcedureGroup, VOID_RESULT } from '../define.ts'
import { operates, reads } from '../remoteRoute.ts'

const record = lazy(() => z.record(text, z.unknown()))

/** Calls without a project are about the user's own servers and sign-ins. */
const inScope = () => z.object({ projectLocation: ProjectLocationSchema.optional() })

const authorized = () => z.object({ status: z.literal('authorized') })
const failed = () => z.object({ status: z.literal('error'), message: textUnits(1, 200) })

const onAgent = () => z.object({ agentKind: nonEmpty, env: AgentEnvironmentSchema })
/** Which of the app's MCP servers are in the agent's own configuration, and which can be added to it. */
const nativeSetup = () =>
  z.object({
    supported: flag,
    /**
     * Revision of the MCP servers in the agent's configuration and in the app. Changes must include it, so
     * that they fail if either has changed since.
     */
    revision: nonEmpty.optional(),
    configPath: text.optional(),
    issue: text.optional(),
    candidates: z
      .array(
        z.object({
          id: nonEmpty,
          name: text,
          target: text,
          eligible: flag,
          conflict: flag,
          installed: flag,
        }),
      )
      .default([]),
    installedNames: z.array(text).default([]),
    /** Servers that the app added to the agent's configuration, and that somebody has edited there since. */
    modifiedNames: z.array(text).default([]),
  })

/**
 * The configuration of an MCP server to sign in to. Other programs can send it, so unknown members are
 * rejected.
 */
const closedServerConfig = () => {
  const [stdio, http, sse] = McpServerTransportSchema.options
  return McpServerConfigSchema.extend({
    transport: z.discriminatedUnion('type', [stdio.strict(), http.strict(), sse.strict()]),
  }).strict()
}

const authenticationTarget = () => {
  const service = { scope: z.literal('plugin-service'), pluginName: nonEmpty, serverName: nonEmpty }
  const accountId = nonEmpty.optional()
  return {
    start: z.discriminatedUnion('scope', [
      z.looseObject({ scope: z.literal('saved-user'), server: closedServerConfig() }),
      z.looseObject({ ...service, accountId, label: text }),
    ]),
    wait: z.discriminatedUnion('scope', [
      z.looseObject({ scope: z.literal('saved-user'), serverId: nonEmpty }),
      z.looseObject({ ...service, accountId }),
    ]),
  }
}
const authentication = () => ({ version: z.literal(1), operationId: z.uuid() })

export const mcpProcedures = defineProcedureGroup('supervisor', {
  controlMcpApp: {
    payload: () =>
      z.object({
        threadId: nonEmpty,
        app: McpAppDescriptorSchema,
        requestId: z.uuid(),
        action: z.discriminatedUnion('type', [
          z.object({ type: z.enum(['readResource', 'listTools', 'cancel']) }),
          z.object({
            type: z.literal('callTool'),
            name: textUnits(1, 256),
            arguments: record.optional(),
          }),
          z.object({
            type: z.literal('updateModelContext'),
            content: z
              .array(z.object({ type: z.literal('text'), text: textUnits(0, 65_536) }))
              .max(32)
              .optional(),
            structuredContent: record.optional(),
          }),
        ]),
      }),
    result: () => z.object({ result: record }),
    remote: operates('thread', { timeout: 'long', mutation: true }),
  },
  controlMcpAuthentication: {
    payload: () => {
      const target = authenticationTarget()
      return z.discriminatedUnion('action', [
        z.looseObject({ ...authentication(), action: z.literal('start'), target: target.start }),
        z.looseObject({ ...authentication(), action: z.literal('wait'), target: target.wait }),
        z.looseObject({ ...authentication(), action: z.literal('cancel') }),
      ])
    },
    result: () => {
      const { wait } = authenticationTarget()
      const redirect = z.object({
        status: z.literal('redirect'),
        flowId: z.uuid(),
        authorizationUrl: z.url().max(65_536),
      })
      return z.discriminatedUnion('action', [
        z.looseObject({
          ...authentication(),
          action: z.literal('start'),
          target: wait,
          authorization: z.discriminatedUnion('status', [authorized(), failed(), redirect]),
        }),
        z.looseObject({
          ...authentication(),
          action: z.literal('wait'),
          target: wait,
          authorization: z.discriminatedUnion('status', [authorized(), failed()]),
        }),
        z.looseObject({ ...authentication(), action: z.literal('cancel'), cancelled: z.literal(true) }),
      ])
    },
  },

  getNativeMcpSetup: { payload: onAgent, result: nativeSetup, remote: reads('desktop') },
  applyNativeMcpSetup: {
    payload: () =>
      onAgent().extend({
        revision: nonEmpty,
        installIds: z.array(nonEmpty),
        removeNames: z.array(nonEmpty),
      }),
    result: nativeSetup,
    remote: operates('desktop', { mutation: true }),
  },
  /** Makes running agents reload their MCP servers with the current settings. */
  reloadAgentMcpServers: {
    payload: () => onAgent().partial(),
    result: VOID_RESULT,
    remote: operates('desktop', { mutation: true }),
  },

  /** Lists the MCP servers that are configured in other agents on the machine. */
  discoverExternalMcpServers: {
    payload: () =>
      z.discriminatedUnion('sourceScope', [
        z.strictObject({ sourceScope: z.literal('user') }),
        z.strictObject({ sourceScope: z.literal('wsl-user'), distro: nonEmpty }),
        z.strictObject({
          sourceScope: z.literal('workspace'),
          projectLocation: ProjectLocationSchema,
        }),
      ]),
    result: () =>
      z.object({
        groups: z.array(
          z.object({
            providerId: nonEmpty,
            providerLabel: nonEmpty,
            sourcePath: nonEmpty,
            servers: z.array(
              z.object({
                id: nonEmpty,
                name: z.string().regex(MCP_SERVER_NAME_PATTERN),
                enabled: flag,
                timeoutMs: z.int().positive(),
                transport: McpServerTransportSchema,
                /** Why the server can be shown but not imported. */
                unsupportedReason: z
                  .enum(['authentication', 'tool-restrictions', 'sensitive-values'])
                  .optional(),
              }),
            ),
          }),
        ),
      }),
    remote: reads('optionalProjectLocation'),
  },
  probeMcpServer: {
    payload: () => inScope().extend({ server: McpServerConfigSchema }),
    result: McpProbeResultSchema,
    remote: operates('optionalProjectLocation', { timeout: 'long' }),
  },

  beginMcpServerOauth: {
    payload: () => inScope().extend({ server: McpServerConfigSchema }),
    result: () =>
      z.discriminatedUnion('status', [
        authorized(),
        z.object({ status: z.literal('redirect'), flowId: nonEmpty, authorizationUrl: nonEmpty }),
        z.object({ status: z.literal('error'), message: text }),
      ]),
    remote: operates('optionalProjectLocation'),
  },
  /** Returns once the user has signed in at the flow's `authorizationUrl`. */
  waitMcpServerOauth: {
    payload: () =>
      inScope().extend({
        flowId: nonEmpty,
        /** The URL to which the browser was redirected after the sign-in, if the user copies it by hand. */
        callback: z.object({ url: textUnits(1, 8192), serverUrl: nonEmpty }).optional(),
      }),
    result: () =>
      z.discriminatedUnion('status', [authorized(), z.object({ status: z.literal('error'), message: text })]),
    remote: operates('optionalProjectLocation', { timeout: 'long' }),
  },
  clearMcpServerOauth: {
    payload: () => inScope().extend({ url: nonEmpty }),
    result: VOID_RESULT,
    remote: operates('optionalProjectLocation'),
  },
  getMcpOauthStatus: {
    payload: inScope,
    result: () => z.object({ authenticatedUrls: z.array(text) }),
    remote: reads('optionalProjectLocation'),
  },

  confirmCrossagentRoutingOverride: {
    payload: () => z.object({ requestId: z.uuid(), ok: flag, error: text.optional() }),
  },
  /**
   * Returns the thread whose agent called an MCP server, or null if the caller isn't an agent of this app.
   */
  resolveMcpSessionIdentity: {
    payload: () => z.object({ metadata: record, serverId: text.optional() }),
    result: () =>
      z
        .object({
          threadId: nonEmpty,
          title: text.optional(),
          disabledTools: z.array(text).optional(),
        })
        .nullable(),
  },
})
