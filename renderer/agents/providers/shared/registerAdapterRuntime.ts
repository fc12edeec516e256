import { registerProviderRuntimes } from '../../../composer/registries.ts'
import { t } from '../../../frame/text/t.ts'

/** For an agent that the host drives through an adapter: the version that it tells and updates is the adapter's. */
export function registerAdapterRuntime(kind: string): void {
  registerProviderRuntimes(kind, ({ agentStatus: { label, installed, version } }) => [
    {
      id: 'adapter',
      label: t('{label} adapter', { label }),
      installed,
      installedVersion: version,
      channel: { kind: 'agent-binary' },
    },
  ])
}
