import {
  buildFullAccessToggle,
  buildModeToggle,
  buildPermissionMenu,
  canTakePolicy,
  effectiveApprovalPolicy,
} from '../../controls/builders.ts'
import type { ComposerControl, ComposerControlsContext } from '../../types.ts'
import type { ProviderCapabilities } from '../../../contracts/records/agents/capabilities.ts'
import { t } from '../../../frame/text/t.ts'

/*
 * The controls for an agent's permissions. An agent's policies have different names depending on its version
 * and runtime. These controls therefore fall back to the agent's own list, and never show a policy that the
 * agent doesn't have.
 */

export function planModeControls({
  capabilities,
  config,
  isDisabled,
  onConfigChange,
}: ComposerControlsContext): ComposerControl[] {
  if (!capabilities.modes.includes('plan')) return []
  const onChange = (isOn: boolean) => onConfigChange({ mode: isOn ? 'plan' : 'agent' })
  return [buildModeToggle({ isPlanMode: config.mode === 'plan', isDisabled, onChange })]
}

export function offeredPolicyControls({
  capabilities,
  config,
  isDisabled,
  onConfigChange,
}: ComposerControlsContext): ComposerControl[] {
  const { approvalPolicies: policies } = capabilities
  if (policies.length === 0) return []
  const currentPolicy = effectiveApprovalPolicy(capabilities, config)
  return [
    buildPermissionMenu({
      policies,
      currentPolicy,
      isDisabled,
      onChange: (approvalPolicy) => onConfigChange({ approvalPolicy }),
    }),
  ]
}

/** A switch between the "default" policy and the one that bypasses all permissions. */
export function fullAccessControls(
  context: ComposerControlsContext,
  bypassPolicy: string,
): ComposerControl[] {
  const { capabilities, config, isDisabled, onConfigChange } = context
  const offered = capabilities.approvalPolicies.map(({ id }) => id)
  if (offered.length > 0 && !(offered.includes(bypassPolicy) && offered.includes('default')))
    return offeredPolicyControls(context)
  if (!canTakePolicy(capabilities, bypassPolicy)) return []
  const policy = offered.length > 0 ? effectiveApprovalPolicy(capabilities, config) : config.approvalPolicy
  const onChange = (isOn: boolean) => onConfigChange({ approvalPolicy: isOn ? bypassPolicy : 'default' })
  return [buildFullAccessToggle({ isFullAccess: policy === bypassPolicy, isDisabled, onChange })]
}

/**
 * Replaces the labels of known policies. Other policies keep their labels, but if there is only one, it is
 * called "Default".
 */
export function relabelPolicies(
  capabilities: ProviderCapabilities,
  labels: Readonly<Record<string, string>>,
): ProviderCapabilities {
  const others = capabilities.approvalPolicies.filter(({ id }) => !Object.hasOwn(labels, id))
  const approvalPolicies = capabilities.approvalPolicies.map((policy) => {
    if (!others.includes(policy)) return { ...policy, label: labels[policy.id] ?? policy.label }
    const isDefault = others.length === 1 && policy.id !== capabilities.bypassPermissions?.approvalPolicy
    return isDefault ? { ...policy, label: t('Default') } : policy
  })
  return { ...capabilities, approvalPolicies }
}
