import type { ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import type { PresentationMode, ThreadConfig } from '../contracts/records/threads/threadConfig.ts'
import { lookupByProviderKind } from './lookupByProviderKind.ts'

/** The fields that a configuration needs changed to work in a presentation mode; empty when none. */
export type ProviderConfigResolver = (input: {
  capabilities: ProviderCapabilities
  config: ThreadConfig
  presentationMode: PresentationMode
}) => Partial<ThreadConfig>

const resolvers = new Map<string, ProviderConfigResolver>()

/** Called by a provider's module when it is loaded. */
export function registerProviderConfigResolver(kind: string, resolver: ProviderConfigResolver): void {
  resolvers.set(kind, resolver)
}

export function getProviderConfigResolver(kind: string): ProviderConfigResolver | undefined {
  return lookupByProviderKind(resolvers, kind)
}

/** The two presentation modes of some agents name the same approval policy differently. */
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
