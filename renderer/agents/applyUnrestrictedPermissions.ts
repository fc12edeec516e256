/*
 * Picks the approval policy and sandbox mode that restrict an agent least and writes them into a
 * copy of the thread config. Both are chosen from what the agent offers, with the values it
 * declares for bypassing permissions as a second source.
 */
import type { ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import type { ThreadConfig } from '../contracts/records/threads/threadConfig.ts'

/**
 * The order is the preference: if an agent offers both never and yolo, yolo is chosen because it
 * comes first here.
 */
const UNRESTRICTED_APPROVALS = ['bypassPermissions', 'yolo', 'never', 'dontAsk']
const UNRESTRICTED_SANDBOXES = ['danger-full-access', 'yolo']

/** Lets an agent act without asking, as far as it can be told to. */
export function applyUnrestrictedPermissions(
  config: ThreadConfig,
  { approvalPolicies, sandboxModes, bypassPermissions = {} }: ProviderCapabilities,
): ThreadConfig {
  const { approvalPolicy, sandboxMode, preferDeclaredApprovalPolicy } = bypassPermissions
  const approvals = idsOf(approvalPolicies)
  const sandboxes = idsOf(sandboxModes)
  // With this flag the known names are skipped, so only the agent's declared policy can be chosen.
  const approval = preferDeclaredApprovalPolicy
    ? declaredIfOffered(approvals, approvalPolicy)
    : pickUnrestricted(approvals, UNRESTRICTED_APPROVALS, approvalPolicy)
  const sandbox = pickUnrestricted(sandboxes, UNRESTRICTED_SANDBOXES, sandboxMode)
  // Without a match the same config object is returned, not a copy.
  if (!approval && !sandbox) return config
  return {
    ...config,
    ...(approval && { approvalPolicy: approval }),
    ...(sandbox && { sandboxMode: sandbox }),
  }
}

function pickUnrestricted(offered: readonly string[], known: readonly string[], declared?: string) {
  return known.find((id) => offered.includes(id)) ?? declaredIfOffered(offered, declared)
}

/** An agent that lists nothing takes what it declared. */
function declaredIfOffered(offered: readonly string[], declared?: string): string | undefined {
  // A declared value that is missing from a list with entries is dropped.
  return declared && (offered.length === 0 || offered.includes(declared)) ? declared : undefined
}

function idsOf(options: readonly { id: string }[] = []): string[] {
  return options.map(({ id }) => id)
}
