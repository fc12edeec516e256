import type {
  ActionsRun,
  ActionsWorkflow,
  ActionsWorkflowDefinition,
} from '../../contracts/records/git/actionsRun.ts'
import type { ForgeAccount } from '../../contracts/records/projects/project.ts'

/* What the window has read of CI. Coming back to a project or a workflow shows it at once, while it is read anew. */

const MINUTE = 60_000

export const ciCaches = {
  workflows: createExpiringCache<ActionsWorkflow[]>(10 * MINUTE),
  runs: createExpiringCache<ActionsRun[]>(MINUTE),
  definitions: createExpiringCache<ActionsWorkflowDefinition>(10 * MINUTE),
}

export type ExpiringCache<Value> = ReturnType<typeof createExpiringCache<Value>>

export function createExpiringCache<Value>(lifetimeMs: number) {
  const entries = new Map<string, { value: Value; storedAt: number }>()
  return {
    read(key: string): Value | undefined {
      const entry = entries.get(key)
      if (!entry) return undefined
      if (Date.now() - entry.storedAt <= lifetimeMs) return entry.value
      entries.delete(key)
      return undefined
    },
    write(key: string, value: Value): void {
      entries.set(key, { value, storedAt: Date.now() })
    },
  }
}

export const accountKey = ({ host, login }: ForgeAccount): string =>
  `${encodeURIComponent(host)}:${encodeURIComponent(login)}`

/** Tells apart what was read, whoever asks. The parts come from the coarsest to the finest. */
export const ciKey = (...parts: readonly (string | number)[]): string => parts.join('\0')
