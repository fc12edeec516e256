/*
 * Lists an agent's runtimes, and adds the latest version if there is an update or the runtime
 * isn't installed. An installed 1.0 with an update to 1.1 ends in "v1.0 → v1.1".
 */
import type { RuntimeEntry, AgentUpdateEntry } from '../../../agents/updates/useAgentRuntimeUpdates.ts'
import { t } from '../../../frame/text/t.ts'

export function AgentRuntimeVersionsList({ entry }: { entry: AgentUpdateEntry }) {
  return (
    <ul aria-label={t('Runtime versions')} className="flex flex-wrap gap-x-3 text-xs tabular-nums">
      {entry.runtimes.map((runtime) => (
        <li key={runtime.id}>
          {describeRuntime(runtime)}
          {runtime.latestVersion &&
            (runtime.updateAvailable || !runtime.installed) &&
            ` → v${runtime.latestVersion}`}
        </li>
      ))}
    </ul>
  )
}

/**
 * An installed runtime without a known version shows its label alone.
 */
export function describeRuntime({ label, installed, installedVersion }: RuntimeEntry): string {
  if (!installed) return t('{label} not installed', { label })
  return installedVersion ? `${label} v${installedVersion}` : label
}
