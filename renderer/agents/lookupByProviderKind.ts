import { normalizeProviderKind } from '../contracts/records/agents/providerKind.ts'

/** What a provider's module registered under its kind also serves the profiles and former names of that kind. */
export function lookupByProviderKind<T>(registry: ReadonlyMap<string, T>, kind: string): T | undefined {
  return registry.get(kind) ?? registry.get(normalizeProviderKind(kind))
}
