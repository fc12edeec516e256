import { isMenuControl, isPermissionControl, optionLabel } from '../../../composer/controls/controlFacts.ts'
import { getProviderComposerControls } from '../../../composer/registries.ts'
import type { ComposerControl } from '../../../composer/types.ts'
import { getModelControlOptions } from '../../../agents/modelOptions.ts'
import { resolvePresentationCapabilities } from '../../../agents/presentationStatus.ts'
import type { ProviderCapabilities } from '../../../contracts/records/agents/capabilities.ts'
import type { PresentationMode, ThreadConfig } from '../../../contracts/records/threads/threadConfig.ts'
import {
  analyticsEffort,
  analyticsMode,
  analyticsModelFamily,
  analyticsModelId,
  analyticsPermissionMode,
  onOffValue,
} from '../../../frame/telemetry/analyticsValues.ts'

export type AnalyticsProperties = Record<string, string | number | boolean>

/**
 * Describes an agent's configuration without identifying anybody. Omits options that the agent doesn't offer.
 */
export function threadConfigAnalyticsProperties(options: {
  agentKind: string
  config: Partial<ThreadConfig>
  presentationMode?: PresentationMode
  capabilities?: ProviderCapabilities | undefined
  includeProviderControls?: boolean
}): AnalyticsProperties {
  const { agentKind, config, presentationMode, includeProviderControls = false } = options
  const { model = '', effort, fast, contextSize, thinking } = config
  const capabilities =
    options.capabilities && presentationMode
      ? resolvePresentationCapabilities(options.capabilities, presentationMode)
      : options.capabilities
  const choices = capabilities && getModelControlOptions(capabilities, model)
  const offered = includeProviderControls ? capabilities : undefined
  return {
    ...(config.browserMcp && { browser_mcp: true }),
    ...(config.chromeMcp && { chrome_mcp: true }),
    ...(config.computerUse && { computer_use: true }),
    ...(config.crossagentMcp && { crossagent_mcp: true }),
    ...(choices && choices.reasoning.values.length > 1 && { effort: analyticsEffort(effort) }),
    ...(choices?.fast.supported && {
      fast_mode: choices.fast.available ? onOffValue(fast) : 'unavailable',
    }),
    ...((offered?.modelContextSizes?.[model]?.length ?? 0) > 1 && { has_context_size: Boolean(contextSize) }),
    model: analyticsModelId(model),
    model_family: analyticsModelFamily(model),
    ...(offered?.thinkingModels?.includes(model) && { thinking: thinking === true }),
    ...(offered &&
      composerControlProperties(
        agentKind,
        offered,
        { ...config, model },
        presentationMode ?? offered.presentationMode ?? 'terminal',
      )),
  }
}

/**
 * Returns the selected mode and permissions for analytics. Agents name them differently, so they are read
 * from the agent's composer controls.
 */
function composerControlProperties(
  agentKind: string,
  capabilities: ProviderCapabilities,
  config: ThreadConfig,
  presentationMode: PresentationMode,
): AnalyticsProperties {
  const controls =
    getProviderComposerControls(agentKind)?.({
      capabilities,
      config,
      presentationMode,
      isDisabled: false,
      onConfigChange: () => undefined,
    }) ?? []
  const mode = controls.find((control) => 'iconKind' in control && control.iconKind === 'mode')
  const permission = controls.find(isPermissionControl)
  const level = permission && permissionLevel(permission)
  return {
    ...(mode && { work_mode: analyticsMode(chosenLabel(mode)) }),
    ...(level && level !== 'other' && { permission_level: level }),
  }
}

function permissionLevel(control: ComposerControl): string {
  const byLabel = analyticsPermissionMode(chosenLabel(control) ?? '')
  return byLabel === 'other' && isMenuControl(control) ? analyticsPermissionMode(control.value) : byLabel
}

function chosenLabel(control: ComposerControl): string | undefined {
  if (control.kind === 'toggle') return control.label
  return isMenuControl(control) ? optionLabel(control.options, control.value) : undefined
}
