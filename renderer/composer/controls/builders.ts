/*
 * Turns an agent's capabilities and a thread's configuration into the toggles and menus of the
 * composer. The exported build functions for single controls only shape data, while the private
 * helpers bind them to a context and pass onConfigChange just the field that changed. Two
 * functions assemble whole lists, with the mode always before the permissions, and they differ in
 * when they offer each control.
 */
import { Hammer, ListChecks } from 'lucide-react'
import { createElement } from 'react'
import { carefulPolicy, type ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { type Message, msg } from '../../frame/text/t.ts'
import type {
  ComposerControl,
  ComposerControlsContext,
  ComposerOption,
  MenuControl,
  ToggleControl,
} from '../types.ts'

/* Builds the controls for mode and permissions, which the agents' modules customize. */

type Switchable = { isDisabled?: boolean; onChange: (isOn: boolean) => void }

/**
 * `label` is a fixed identifier: `isModeToggleControl` compares it with 'Plan' and 'Work', so it
 * must not be translated. Only `displayLabel` is for the user.
 */
export function buildModeToggle({
  isPlanMode,
  ...rest
}: Switchable & { isPlanMode: boolean }): ToggleControl {
  return {
    kind: 'toggle',
    iconKind: 'mode',
    icon: createElement(isPlanMode ? ListChecks : Hammer),
    label: isPlanMode ? 'Plan' : 'Work',
    displayLabel: isPlanMode
      ? msg('Plan', 'mode of a thread: only plan')
      : msg('Work', 'mode of a thread: do the work'),
    hideLabelOnWrap: true,
    isCurrentState: true,
    isSelected: isPlanMode,
    ...rest,
  }
}

/**
 * Pass `restrictedLabel` and `restrictedDisplayLabel` together, because each has its own default.
 * Both are used only while full access is off.
 */
export function buildFullAccessToggle({
  isFullAccess,
  restrictedLabel = 'Supervised',
  restrictedDisplayLabel = msg('Supervised'),
  ...rest
}: Switchable & {
  isFullAccess: boolean
  restrictedLabel?: string
  restrictedDisplayLabel?: Message
}): ToggleControl {
  return {
    kind: 'toggle',
    iconKind: 'permission',
    label: isFullAccess ? 'Full access' : restrictedLabel,
    displayLabel: isFullAccess ? msg('Full access') : restrictedDisplayLabel,
    hideLabelOnWrap: true,
    isCurrentState: true,
    isSelected: isFullAccess,
    ...rest,
  }
}

/**
 * Picks the policy to show, which may differ from the stored one if the agent doesn't offer that.
 * For example, with 'ask' and 'never' on offer, a stored 'auto' and the default 'ask', the result
 * is 'ask'.
 */
export function effectiveApprovalPolicy(
  capabilities: ProviderCapabilities,
  config: Pick<ThreadConfig, 'approvalPolicy'>,
): string {
  const offered = capabilities.approvalPolicies.map(({ id }) => id)
  const wanted = [config.approvalPolicy, capabilities.defaultApprovalPolicy, carefulPolicy(capabilities)]
  // Falls back to the first policy on offer, and to 'default' only if the agent lists none.
  return wanted.find((policy) => policy !== undefined && offered.includes(policy)) ?? offered[0] ?? 'default'
}

export function buildPermissionMenu({
  policies,
  currentPolicy,
  ...rest
}: {
  policies: readonly ComposerOption[]
  currentPolicy: string
  isDisabled?: boolean
  onChange: (policy: string) => void
}): MenuControl {
  return {
    kind: 'menu',
    iconKind: 'permission',
    options: policies,
    value: currentPolicy,
    hideLabelOnWrap: true,
    ...rest,
  }
}

/** For agents with two modes: every mode except `agent` counts as plan mode. */
export function buildModeAndPermissionControls(context: ComposerControlsContext): ComposerControl[] {
  const { capabilities, config } = context
  // A thread without a stored mode counts as being in `agent` mode.
  const isPlanMode = config.mode !== undefined && config.mode !== 'agent'
  return [
    ...(capabilities.modes.length === 2 ? [modeToggle(context, isPlanMode)] : []),
    ...(capabilities.approvalPolicies.length > 0 ? [policyMenu(context)] : []),
  ]
}

export function buildDefaultComposerControls(context: ComposerControlsContext): ComposerControl[] {
  const { capabilities, config } = context
  // Also true for an empty list, so an agent without policies gets no menu but may get the toggle
  // below. 'default' and 'never' lead to the toggle, 'default' alone to no permission control, and
  // 'default' with 'ask' to the menu.
  const isAllOrNothing = capabilities.approvalPolicies.every(({ id }) => id === 'default' || id === 'never')
  // Here only the mode `plan` counts, however many modes the agent has.
  const planMode = capabilities.modes.includes('plan') ? [modeToggle(context, config.mode === 'plan')] : []
  if (!isAllOrNothing) return [...planMode, policyMenu(context)]
  return canTakePolicy(capabilities, 'never') ? [...planMode, autoApproveToggle(context)] : planMode
}

/**
 * Whether the agent accepts a permission policy. An agent that lists no policies accepts at most one: the
 * policy that bypasses all permissions.
 */
export function canTakePolicy(
  { approvalPolicies, bypassPermissions }: ProviderCapabilities,
  policy: string,
): boolean {
  // Without `bypassPermissions`, the left side is undefined and equals no policy, so the result is
  // false.
  if (approvalPolicies.length === 0) return bypassPermissions?.approvalPolicy === policy
  return approvalPolicies.some(({ id }) => id === policy)
}

function modeToggle(
  { isDisabled, onConfigChange }: ComposerControlsContext,
  isPlanMode: boolean,
): ToggleControl {
  return buildModeToggle({
    isPlanMode,
    isDisabled,
    // Turning the toggle off always selects `agent`, not the mode that was set before.
    onChange: (isOn) => onConfigChange({ mode: isOn ? 'plan' : 'agent' }),
  })
}

/**
 * Both callers make sure that there is at least one policy, so the current value is always among
 * the options.
 */
function policyMenu({
  capabilities,
  config,
  isDisabled,
  onConfigChange,
}: ComposerControlsContext): MenuControl {
  return buildPermissionMenu({
    policies: capabilities.approvalPolicies,
    currentPolicy: effectiveApprovalPolicy(capabilities, config),
    isDisabled,
    onChange: (approvalPolicy) => onConfigChange({ approvalPolicy }),
  })
}

function autoApproveToggle({ config, isDisabled, onConfigChange }: ComposerControlsContext): ToggleControl {
  const toggle = buildFullAccessToggle({
    isFullAccess: config.approvalPolicy === 'never',
    isDisabled,
    onChange: (isOn) => onConfigChange({ approvalPolicy: isOn ? 'never' : 'default' }),
  })
  // Only the selected state is renamed. While off, the toggle keeps the 'Supervised' label from
  // `buildFullAccessToggle`.
  return toggle.isSelected ? { ...toggle, label: 'Auto Approve', displayLabel: msg('Auto Approve') } : toggle
}
