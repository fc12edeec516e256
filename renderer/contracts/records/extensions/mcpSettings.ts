import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { McpProbeResultSchema } from './mcpProbe.ts'
import { McpServerConfigSchema } from './mcpServer.ts'

/* The MCP servers of a paired host, as its settings page edits them. */

export const McpServerScopeSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('global') }),
    z.object({ kind: z.literal('project'), projectId: nonEmpty }),
  ]),
)
export type McpServerScope = z.infer<typeof McpServerScopeSchema>

export const McpServersCommandSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('upsert'), scope: McpServerScopeSchema, server: McpServerConfigSchema }),
    z.object({ kind: z.literal('remove'), scope: McpServerScopeSchema, serverId: nonEmpty }),
    z.object({
      kind: z.literal('move'),
      source: McpServerScopeSchema,
      destination: McpServerScopeSchema,
      serverId: nonEmpty,
    }),
  ]),
)
export type McpServersCommand = z.infer<typeof McpServersCommandSchema>

export const McpServersAnswerSchema = lazy(() => z.looseObject({ servers: z.array(McpServerConfigSchema) }))

export const McpServerOperationSchema = lazy(() => {
  const server = { scope: McpServerScopeSchema, serverId: nonEmpty }
  return z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('oauth-status'), scope: McpServerScopeSchema }),
    z.object({ kind: z.literal('oauth-begin'), ...server }),
    z.object({ kind: z.literal('oauth-clear'), ...server }),
    /** `callbackUrl` is the URL to which the user's browser was redirected after the sign-in. */
    z.object({ kind: z.literal('oauth-complete'), ...server, flowId: nonEmpty, callbackUrl: nonEmpty }),
    z.object({ kind: z.literal('probe'), ...server }),
  ])
})
export type McpServerOperation = z.infer<typeof McpServerOperationSchema>

export const McpServerOperationResultSchema = lazy(() => {
  const authorized = z.looseObject({ status: z.literal('authorized') })
  const failed = z.looseObject({ status: z.literal('error'), message: text })
  const redirect = z.looseObject({
    status: z.literal('redirect'),
    flowId: nonEmpty,
    authorizationUrl: nonEmpty,
  })
  return z.discriminatedUnion('kind', [
    z.looseObject({ kind: z.literal('oauth-status'), authenticatedServerIds: z.array(nonEmpty) }),
    z.looseObject({
      kind: z.literal('oauth-begin'),
      result: z.discriminatedUnion('status', [authorized, redirect, failed]),
    }),
    z.looseObject({ kind: z.literal('oauth-clear') }),
    z.looseObject({
      kind: z.literal('oauth-complete'),
      result: z.discriminatedUnion('status', [authorized, failed]),
    }),
    z.looseObject({ kind: z.literal('probe'), result: McpProbeResultSchema }),
  ])
})
export type McpServerOperationResult = z.infer<typeof McpServerOperationResultSchema>
export type McpServerOperationResultOf<Operation extends McpServerOperation> = Extract<
  McpServerOperationResult,
  { kind: Operation['kind'] }
>
