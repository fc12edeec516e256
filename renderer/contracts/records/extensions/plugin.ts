import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { AgentEnvironmentSchema } from '../agents/agentEnvironment.ts'
import { McpServerTransportSchema } from './mcpServer.ts'

/**
 * A plugin is a folder with skills and MCP servers. `source` is `user`, `project`, or another value for
 * built-in ones.
 */
export const PluginEntrySchema = lazy(() =>
  z.object({
    name: nonEmpty,
    root: text,
    source: text,
    manifest: z.looseObject({
      version: text.optional(),
      description: text.optional(),
      keywords: z.array(text).optional(),
    }),
    /** The section of the plugin's manifest for this app. */
    quorvane: z
      .looseObject({
        title: text.optional(),
        category: text.optional(),
        platforms: z.array(text).optional(),
        skills: z.record(text, z.object({ name: text.optional(), description: text.optional() })).optional(),
        builtInMcpServerIds: z.array(text).optional(),
      })
      .default({}),
    skills: z.array(z.looseObject({ folder: nonEmpty })),
    mcpServers: z.array(z.object({ name: nonEmpty, entry: McpServerTransportSchema })),
    diagnostics: z.array(z.object({ code: text, message: text, target: text.optional() })).default([]),
  }),
)
export type PluginEntry = z.infer<typeof PluginEntrySchema>

export const PluginListSchema = lazy(() =>
  z.object({ plugins: z.array(PluginEntrySchema), userPluginsDir: text }),
)
export type PluginList = z.infer<typeof PluginListSchema>

export const PluginCatalogSourceSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({ type: z.literal('git'), url: nonEmpty, ref: nonEmpty.optional() }),
    z.object({ type: z.literal('local'), path: nonEmpty }),
  ]),
)
export type PluginCatalogSource = z.infer<typeof PluginCatalogSourceSchema>

export const PluginPackageSourceSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({
      type: z.literal('git'),
      url: nonEmpty,
      ref: nonEmpty.optional(),
      sha: nonEmpty.optional(),
      path: text,
    }),
    z.object({ type: z.literal('path'), path: text }),
  ]),
)
export type PluginPackageSource = z.infer<typeof PluginPackageSourceSchema>

export const PluginCatalogEntrySchema = lazy(() =>
  z.object({
    name: nonEmpty,
    description: text,
    category: text.optional(),
    version: text.optional(),
    source: PluginPackageSourceSchema.optional(),
    /** Why the host can't install the plugin. Empty if it can. */
    unavailable: z.array(text).default([]),
  }),
)
export type PluginCatalogEntry = z.infer<typeof PluginCatalogEntrySchema>

export const PluginCatalogSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    name: text,
    source: PluginCatalogSourceSchema,
    /** When the host last refreshed this catalog, in milliseconds since 1970, or 0 before the first time. */
    refreshedAt: z.number(),
    entries: z.array(PluginCatalogEntrySchema),
  }),
)
export type PluginCatalog = z.infer<typeof PluginCatalogSchema>

/** Records from which catalog a plugin was installed. */
export const PluginInstallationSchema = lazy(() =>
  z.object({
    pluginName: nonEmpty,
    catalogId: nonEmpty,
    catalogName: text,
    entryName: nonEmpty,
    revision: text,
    digest: text,
    packageSource: PluginPackageSourceSchema.optional(),
    catalogSource: PluginCatalogSourceSchema.optional(),
  }),
)
export type PluginInstallation = z.infer<typeof PluginInstallationSchema>

/**
 * What an installation would add. The request to install must repeat the digest, so that exactly the reviewed
 * content is installed.
 */
export const PluginInspectionSchema = lazy(() =>
  z.object({ plugin: PluginEntrySchema, revision: text, digest: nonEmpty }),
)
export type PluginInspection = z.infer<typeof PluginInspectionSchema>

export const PluginCatalogActionSchema = lazy(() => {
  const entry = { catalogId: nonEmpty, entryName: nonEmpty }
  return z.discriminatedUnion('action', [
    z.object({ action: z.literal('list') }),
    z.object({ action: z.literal('refresh'), catalogId: nonEmpty }),
    z.object({ action: z.literal('add'), source: PluginCatalogSourceSchema }),
    z.object({ action: z.literal('remove-source'), catalogId: nonEmpty }),
    z.object({ action: z.literal('inspect'), ...entry }),
    z.object({ action: z.enum(['install', 'update']), ...entry, reviewDigest: nonEmpty }),
    z.object({ action: z.literal('remove-package'), pluginName: nonEmpty }),
    z.object({
      action: z.literal('artwork'),
      version: z.literal(1),
      target: z.discriminatedUnion('type', [
        z.object({
          type: z.literal('plugin'),
          pluginName: nonEmpty,
          projectFsPath: nonEmpty.optional(),
        }),
        z.object({ type: z.literal('catalog'), ...entry }),
      ]),
    }),
  ])
})
export type PluginCatalogAction = z.infer<typeof PluginCatalogActionSchema>

export const PluginCatalogResultSchema = lazy(() =>
  z.object({
    catalogs: z.array(PluginCatalogSchema),
    installations: z.array(PluginInstallationSchema),
    inspection: PluginInspectionSchema.optional(),
    artwork: z.object({ dataUrl: text.optional() }).optional(),
  }),
)
export type PluginCatalogResult = z.infer<typeof PluginCatalogResultSchema>

/**
 * An account at one of a plugin's MCP servers. `status` is `connected` or `expired`; any other value means
 * that it isn't connected.
 */
export const PluginAccountSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    pluginName: nonEmpty,
    serverName: nonEmpty,
    label: text,
    status: text,
    selected: flag,
    scopes: z.array(text).default([]),
  }),
)
export type PluginAccount = z.infer<typeof PluginAccountSchema>

/** A package that an agent loads itself. Not one of the app's own plugins. */
export const AgentPluginPackageSchema = lazy(() =>
  z.object({
    target: nonEmpty,
    version: text.optional(),
    latestVersion: text.optional(),
    /** `failed` or `configured`. Any other value means that it is installed. */
    status: text,
    server: flag,
    terminal: flag,
    outdated: flag,
    updating: flag.optional(),
  }),
)
export type AgentPluginPackage = z.infer<typeof AgentPluginPackageSchema>

export const AgentPluginActionSchema = lazy(() => {
  const agent = { agentKind: nonEmpty, env: AgentEnvironmentSchema }
  return z.discriminatedUnion('action', [
    z.object({ ...agent, action: z.enum(['list', 'check']) }),
    z.object({ ...agent, action: z.enum(['install', 'update', 'remove']), target: nonEmpty }),
  ])
})
export type AgentPluginAction = z.infer<typeof AgentPluginActionSchema>
