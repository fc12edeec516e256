/*
 * Keeps one launch target in React state and derives the agent, its capabilities, the provider
 * list and the composer controls from it on each render. User actions go through the functions of
 * launchTarget.ts, and apply stores the result or reports a refusal. The handlers start from the
 * target of the render that created them, so changes that belong together should go into one call.
 */
import { useMemo, useState } from 'react'
import { buildModelPickerControls } from '../../composer/controls/model/buildModelPickerControls.tsx'
import { mergeProviderComposerControls } from '../../composer/controls/model/mergeProviderComposerControls.ts'
import { providerEntriesForPicker } from '../../composer/controls/model/pickerEntries.ts'
import type { ConfigPatchHandler, ModelPick } from '../../composer/types.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { PresentationMode, ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { choosePresentationMode, supportsPresentationMode } from '../choosePresentationMode.ts'
import {
  findAgent,
  type LaunchChoices,
  type LaunchTarget,
  withAgent,
  withConfigPatch,
  withModelPick,
  withPresentationMode,
} from './launchTarget.ts'
import { launchCapabilities } from './resolveLaunchConfig.ts'

/**
 * The initial values are read only when the state is created. The result of resolveInitialConfig
 * becomes the first config as it is, without passing through resolveLaunchConfig.
 */
type Options = LaunchChoices & {
  initialAgentKind?: string
  initialPresentationMode?: PresentationMode
  resolveInitialConfig: (agent: AgentStatus, mode: PresentationMode) => ThreadConfig
  setLastPresentationMode?: (agentKind: string, mode: PresentationMode) => void
  isDisabled?: boolean
}

/** State and controls for screens that select an agent, a model and a mode. The selection isn't saved. */
export function useProviderTargetSelection(options: Options) {
  const { agents, hiddenModelsByAgent, isDisabled } = options
  // Later changes to the initial options don't reset the selection; that takes a remount.
  const [target, setTarget] = useState(() => initialTarget(options))
  const { agentKind, presentationMode, config } = target
  const agent = findAgent(options, agentKind)
  const capabilities = agent && launchCapabilities(agent, presentationMode, hiddenModelsByAgent)
  // Lists only agents that support the current mode. The memo compares by identity, so a caller
  // that passes a new agents array on each render makes it recompute each time.
  const providers = useMemo(() => {
    const filterAgent = (each: AgentStatus) => supportsPresentationMode(each, presentationMode)
    return providerEntriesForPicker(agents, { presentationMode, hiddenModelsByAgent, filterAgent })
  }, [agents, presentationMode, hiddenModelsByAgent])

  // After a refusal the old target stays selected. Storing the same object again is harmless,
  // since React sees no change.
  function apply(next: LaunchTarget | undefined): void {
    if (next) setTarget(next)
    else toast.danger(t("This choice couldn't be applied."))
  }
  const handleModelPick = (pick: ModelPick) => apply(withModelPick(target, options, pick))
  const handleConfigPatch: ConfigPatchHandler = (patch, origin) =>
    apply(withConfigPatch(target, options, patch, origin))

  // Undefined if the selected agent isn't in the list, for example after it has been removed. The
  // hook then returns no controls, but keeps the target.
  const shared = capabilities && { capabilities, presentationMode, isDisabled }
  const modelControls =
    shared &&
    buildModelPickerControls({
      ...config,
      ...shared,
      providers,
      selectedAgentKind: agentKind,
      onProviderModelChange: handleModelPick,
      onConfigPatch: handleConfigPatch,
    })

  return {
    ...target,
    agent,
    capabilities,
    providers,
    controls:
      shared && modelControls
        ? mergeProviderComposerControls(modelControls, {
            ...shared,
            agentKind,
            config,
            onConfigChange: handleConfigPatch,
          })
        : [],
    handleModelPick,
    handleConfigPatch,
    // Replaces the mode alone and leaves the config untouched. Use handlePresentationModeChange
    // for a user's choice, which also translates the model and remembers the mode.
    setPresentationMode: (mode: PresentationMode) => setTarget({ ...target, presentationMode: mode }),
    // Goes straight to withAgent, even for the current agent, so a family pick is resolved from
    // the remembered settings, not from the current config.
    handleProviderChange: (
      kind: string,
      patch?: Partial<ThreadConfig>,
      intent?: ModelPick['selectionIntent'],
    ) => apply(withAgent(target, options, kind, patch, intent)),
    handlePresentationModeChange: (mode: PresentationMode) => {
      const next = withPresentationMode(target, options, mode)
      // Remembers the mode only if it took effect: next is undefined after a refusal, and is the
      // same object if the agent doesn't support the mode.
      if (next && next !== target) options.setLastPresentationMode?.(next.agentKind, mode)
      apply(next)
    },
  }
}

function initialTarget(options: Options): LaunchTarget {
  // An unknown or missing initial kind falls back to the first agent. With no agents at all, the
  // target gets empty names and the hook returns no controls.
  const agent = findAgent(options, options.initialAgentKind) ?? options.agents[0]
  const presentationMode =
    options.initialPresentationMode ??
    choosePresentationMode(agent, options.lastPresentationModeByAgent, options.sourcePresentationMode)
  return {
    agentKind: agent?.kind ?? '',
    presentationMode,
    config: agent ? options.resolveInitialConfig(agent, presentationMode) : { model: '' },
  }
}
