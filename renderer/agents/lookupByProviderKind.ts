import { normalizeProviderKind } from '../contracts/records/agents/providerKind.ts'

/** Looks up an agent's kind in a registry. Profiles and former names of a kind use the same entry. */
export function lookupByProviderKind<T>(registry: ReadonlyMap<string, T>, kind: string): T | undefined {
  return registry.get(kind) ?? registry.get(normalizeProviderKind(kind))
}
