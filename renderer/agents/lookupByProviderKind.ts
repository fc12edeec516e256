import { normalizeProviderKind } from '../contracts/records/agents/providerKind.ts'

/** Returns the registry's entry for an agent. An agent's profiles and its former names share one entry. */
export function lookupByProviderKind<T>(registry: ReadonlyMap<string, T>, kind: string): T | undefined {
  return registry.get(kind) ?? registry.get(normalizeProviderKind(kind))
}
