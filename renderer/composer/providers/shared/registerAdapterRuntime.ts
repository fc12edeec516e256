import { registerProviderRuntimes } from '../../registries.ts'
import { t } from '../../../frame/text/t.ts'
import { getProviderManifest } from '../../../agents/providerManifest.ts'

/**
 * Registers the runtime of an agent that the host runs through an adapter, which is a separate program. The
 * version that the host reports and updates is the adapter's.
 */
export function registerAdapterRuntime(kind: string): void {
  registerProviderRuntimes(kind, ({ agentStatus: { installed, version } }) => [
    {
      id: 'adapter',
      // Use the agent's original name. `agentStatus` may be for a renamed profile, which has the same
      // adapter.
      label: t('{label} adapter', { label: t(getProviderManifest(kind)!.label) }),
      installed,
      installedVersion: version,
      channel: { kind: 'agent-binary' },
    },
  ])
}
