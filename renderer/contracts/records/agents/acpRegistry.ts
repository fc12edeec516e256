import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'

/* Agents that use the Agent Client Protocol, as listed in a public registry and as installed on a host. */

const launch = () => ({ args: z.array(text).optional(), env: z.record(text, text).optional() })

export const AcpRegistryAgentSchema = lazy(() => {
  const packageLaunch = z.object({ package: nonEmpty, ...launch() })
  return z.object({
    id: nonEmpty,
    name: nonEmpty,
    version: nonEmpty,
    description: nonEmpty,
    repository: z.url().optional(),
    website: z.url().optional(),
    authors: z.array(text).optional(),
    license: text.optional(),
    icon: text.optional(),
    distribution: z.object({
      npx: packageLaunch.optional(),
      uvx: packageLaunch.optional(),
      /** The downloads of the agent's program, keyed by platform. */
      binary: z.record(text, z.object({ archive: z.url(), cmd: nonEmpty, ...launch() })).optional(),
    }),
  })
})
export type AcpRegistryAgent = z.infer<typeof AcpRegistryAgentSchema>

export const AcpRegistrySchema = lazy(() =>
  z.object({ version: nonEmpty, agents: z.array(AcpRegistryAgentSchema) }),
)
export type AcpRegistryIndex = z.infer<typeof AcpRegistrySchema>

export const AcpInstallationSchema = lazy(() =>
  z.object({
    version: nonEmpty,
    target: nonEmpty,
    installedAt: text,
    layoutVersion: z.int().positive().optional(),
  }),
)
export type AcpInstallation = z.infer<typeof AcpInstallationSchema>

export const InstalledAcpAgentSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    name: nonEmpty,
    version: nonEmpty,
    icon: text.optional(),
    installedAt: nonEmpty,
    /** The agent kind under which the app runs this agent. */
    adapterKind: nonEmpty,
    installKind: z.enum(['first-class', 'generic']),
    installations: z
      .object({
        native: AcpInstallationSchema.optional(),
        /** The installations in WSL, keyed by the name of the distribution. */
        wsl: z.record(nonEmpty, AcpInstallationSchema).optional(),
      })
      .optional(),
  }),
)
export type InstalledAcpAgent = z.infer<typeof InstalledAcpAgentSchema>
