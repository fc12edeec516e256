import * as z from 'zod'
import { nonEmpty, text } from '../../kit.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import {
  AgentPluginActionSchema,
  AgentPluginPackageSchema,
  PluginAccountSchema,
  PluginCatalogActionSchema,
  PluginCatalogResultSchema,
  PluginListSchema,
} from '../../records/extensions/plugin.ts'
import { defineProcedureGroup } from '../define.ts'
import { operates, reads } from '../remoteRoute.ts'

const scope = () => z.object({ projectLocation: ProjectLocationSchema.optional() })

export const pluginProcedures = defineProcedureGroup('supervisor', {
  listPlugins: { payload: scope, result: PluginListSchema, remote: reads('optionalProjectLocation') },
  /** Scans the plugin folders again before it returns the list. */
  refreshPlugins: { payload: scope, result: PluginListSchema, remote: reads('optionalProjectLocation') },
  pluginCatalog: {
    payload: PluginCatalogActionSchema,
    result: PluginCatalogResultSchema,
    remote: operates('desktop', { timeout: 'long', mutation: true }),
  },
  pluginAccounts: {
    payload: () => {
      const onServer = { pluginName: nonEmpty, serverName: nonEmpty }
      return z.discriminatedUnion('action', [
        z.object({ action: z.literal('list'), pluginName: nonEmpty }),
        z.object({
          action: z.literal('begin'),
          ...onServer,
          label: text,
          /** Signs this account in again instead of adding one. */
          accountId: nonEmpty.optional(),
        }),
        /** `cancel` aborts a sign-in and keeps the account's earlier credentials. */
        z.object({ action: z.enum(['logout', 'select', 'cancel']), ...onServer, accountId: nonEmpty }),
      ])
    },
    result: () =>
      z.object({
        accounts: z.array(PluginAccountSchema),
        accountId: nonEmpty.optional(),
        authorization: z
          .discriminatedUnion('status', [
            z.object({ status: z.literal('authorized') }),
            z.object({
              status: z.literal('redirect'),
              flowId: nonEmpty,
              authorizationUrl: nonEmpty,
            }),
            z.object({ status: z.literal('error'), message: text.optional() }),
          ])
          .optional(),
      }),
    remote: operates('desktop', { mutation: true }),
  },
  manageAgentPlugins: {
    payload: AgentPluginActionSchema,
    result: () => z.object({ packages: z.array(AgentPluginPackageSchema) }),
    remote: operates('desktop', { timeout: 'long', mutation: true, family: 'agent-maintenance' }),
  },
  openPluginsFolder: { transport: 'main-local' },
})
