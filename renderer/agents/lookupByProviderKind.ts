import { normalizeProviderKind } from '../contracts/records/agents/providerKind.ts'

/** Returns the entry for an agent kind. Profiles and former names of a kind use the same entry. */
export function lookupByProviderKind<T>(registry: ReadonlyMap<string, T>, kind: string): T | undefined {
  return registry.get(kind) ?? registry.get(normalizeProviderKind(kind))
}
