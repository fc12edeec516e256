import { effectiveApprovalPolicy } from '../../controls/builders.ts'
import type { ComposerControlsContext, MenuControl } from '../../types.ts'
import type { ProviderCapabilities } from '../../../contracts/records/agents/capabilities.ts'
import { type Message, t } from '../../../frame/text/t.ts'

/**
 * A combination of approval policy and sandbox mode. Of each list, the first entry that the agent supports is
 * used.
 */
export type PermissionPreset = {
  id: string
  label: Message
  hint: Message
  approvalPolicies: readonly string[]
  sandboxModes: readonly string[]
  approvalsReviewer?: string
}

const CUSTOM = 'custom-permissions'

/** Returns undefined if the agent doesn't support any preset. */
export function buildPermissionPresetControl(
  { capabilities, config, isDisabled, onConfigChange }: ComposerControlsContext,
  presets: readonly PermissionPreset[],
): MenuControl | undefined {
  const available = presets.flatMap((preset) => {
    const patch = resolvePermissionPreset(preset, capabilities)
    return patch ? { id: preset.id, label: t(preset.label), hint: t(preset.hint), patch } : []
  })
  if (available.length === 0) return undefined

  const current = available.find(
    ({ patch }) =>
      patch.approvalPolicy === effectiveApprovalPolicy(capabilities, config) &&
      patch.sandboxMode === (config.sandboxMode || capabilities.defaultSandboxMode) &&
      (patch.approvalsReviewer ?? capabilities.defaultApprovalsReviewer) ===
        (config.approvalsReviewer || capabilities.defaultApprovalsReviewer),
  )
  return {
    kind: 'menu',
    iconKind: 'permission',
    hideLabelOnWrap: true,
    isDisabled,
    options: current ? available : [{ id: CUSTOM, label: t('Custom') }, ...available],
    value: current?.id ?? CUSTOM,
    onChange(id) {
      const chosen = available.find((preset) => preset.id === id)
      if (chosen) onConfigChange(chosen.patch)
    },
  }
}

function resolvePermissionPreset(
  preset: PermissionPreset,
  { approvalPolicies, sandboxModes }: ProviderCapabilities,
) {
  const approvalPolicy = preset.approvalPolicies.find((wanted) =>
    approvalPolicies.some(({ id }) => id === wanted),
  )
  const sandboxMode = preset.sandboxModes.find((wanted) => sandboxModes.some(({ id }) => id === wanted))
  return approvalPolicy && sandboxMode
    ? { approvalPolicy, sandboxMode, approvalsReviewer: preset.approvalsReviewer }
    : undefined
}
