import { getProviderComposerControls } from '../../registries.ts'
import type { ComposerControl, ComposerControlsContext, EffortContextControl } from '../../types.ts'
import { isModeToggleControl, isPermissionControl } from '../controlFacts.ts'

/**
 * Adds the composer controls that only this agent has. If one of them selects several models that work
 * together, it replaces the standard control for the reasoning effort.
 */
export function mergeProviderComposerControls(
  controls: readonly ComposerControl[],
  {
    agentKind,
    isDisabled = false,
    ...context
  }: Omit<ComposerControlsContext, 'isDisabled'> & { agentKind: string; isDisabled?: boolean },
): ComposerControl[] {
  const own =
    getProviderComposerControls(agentKind)?.({ ...context, isDisabled }).map(withDefaultControlTiers) ?? []
  const family = own.filter(isEffortControl).find(({ familySelection }) => familySelection)
  if (!family) return [...controls, ...own]

  const plain = controls.find(isEffortControl)
  const merged = plain ? mergeEffortControls(plain, family) : family
  const rest = controls.filter((control) => control !== plain)
  const modelIndex = rest.findIndex(({ kind }) => kind === 'provider-model')
  if (modelIndex === -1) return [...rest, ...own.with(own.indexOf(family), merged)]
  return [...rest.toSpliced(modelIndex + 1, 0, merged), ...own.filter((control) => control !== family)]
}

export function withDefaultControlTiers(control: ComposerControl): ComposerControl {
  if (control.tier !== undefined) return control
  if (isPermissionControl(control)) return { ...control, tier: 1 }
  return isModeToggleControl(control) ? { ...control, tier: 2 } : control
}

/**
 * Combines the standard effort control with the agent's own one, which selects models that work together. The
 * models and efforts come from the agent's control, the context size and all switches from the standard one.
 */
function mergeEffortControls(
  plain: EffortContextControl,
  family: EffortContextControl,
): EffortContextControl {
  return {
    ...plain,
    ...family,
    contextSizes: plain.contextSizes,
    contextValue: plain.contextValue,
    onContextChange: plain.onContextChange,
    confirmContextChange: plain.confirmContextChange,
    contextSizeReloadStopsSubagents: plain.contextSizeReloadStopsSubagents,
    thinkingSupported: plain.thinkingSupported,
    thinkingValue: plain.thinkingValue ?? false,
    onThinkingChange: plain.onThinkingChange,
    workflows: plain.workflows,
  }
}

const isEffortControl = (control: ComposerControl) => control.kind === 'effort-context'
