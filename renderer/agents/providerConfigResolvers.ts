import type { ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import type { PresentationMode, ThreadConfig } from '../contracts/records/threads/threadConfig.ts'
import { lookupByProviderKind } from './lookupByProviderKind.ts'

/** Returns the fields that must change for a configuration to work in a presentation mode. Empty if none. */
export type ProviderConfigResolver = (input: {
  capabilities: ProviderCapabilities
  config: ThreadConfig
  presentationMode: PresentationMode
}) => Partial<ThreadConfig>

const resolvers = new Map<string, ProviderConfigResolver>()

/** Call this when an agent's module is loaded. */
export function registerProviderConfigResolver(kind: string, resolver: ProviderConfigResolver): void {
  resolvers.set(kind, resolver)
}

export function getProviderConfigResolver(kind: string): ProviderConfigResolver | undefined {
  return lookupByProviderKind(resolvers, kind)
}

/**
 * Replaces an approval policy by the one with the same meaning in the other presentation mode, because some
 * agents name it differently there.
 */
export const resolveApprovalPolicyAlias: ProviderConfigResolver = ({ capabilities, config }) => {
  const { approvalPolicy } = config
  const isOffered = (policy: string) => capabilities.approvalPolicies.some(({ id }) => id === policy)
  if (!approvalPolicy || isOffered(approvalPolicy)) return {}
  const alias = policyGroups.find((group) => group.includes(approvalPolicy))?.find(isOffered)
  return alias ? { approvalPolicy: alias } : {}
}

const policyGroups = [
  ['auto_edit', 'auto-accept'],
  ['yolo', 'never', 'bypass'],
]
