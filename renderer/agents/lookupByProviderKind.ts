import { normalizeProviderKind } from '../contracts/records/agents/providerKind.ts'

/**
 * Returns the registry's entry for an agent, even if `kind` is one of the agent's profiles or former names.
 */
export function lookupByProviderKind<T>(registry: ReadonlyMap<string, T>, kind: string): T | undefined {
  return registry.get(kind) ?? registry.get(normalizeProviderKind(kind))
}
