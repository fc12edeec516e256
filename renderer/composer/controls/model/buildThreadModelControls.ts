/*
 * Works out what a thread's model settings amount to, builds the composer controls from them, and
 * turns each edit into a complete new configuration for the caller. The agent's capabilities are
 * narrowed first, by presentation mode, session options and hidden models, and the settings are
 * then completed against them. Menu picks, control changes and crew edits all end in one function
 * that applies a patch. The handlers hold the configuration they were built with, so the controls
 * must be built again after a change, or the next edit would start from old values.
 */
import { buildComposerCapabilities } from '../../../agents/composerCapabilities.ts'
import { findModelFamily } from '../../../agents/modelFamilies.ts'
import { isWorkflowModel, keepSelectedModel, removeHiddenModels } from '../../../agents/modelOptions.ts'
import type { ModelConfig } from '../../../agents/modelPickerChange.ts'
import { resolvePresentationCapabilities } from '../../../agents/presentationStatus.ts'
import { normalizeProviderModelConfig } from '../../../agents/providerManifest.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { crewBindingFromConfig } from '../../../contracts/records/agents/crewBinding.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { CrewBinding, ThreadConfig } from '../../../contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../../contracts/records/threads/threadConfigEquality.ts'
import type { ComposerControl, ConfigEditOrigin, ModelPick, ModelPickOptions } from '../../types.ts'
import { buildModelPickerControls } from './buildModelPickerControls.tsx'
import {
  applyConfigPatch,
  defaultModelConfig,
  resolveFamilySelection,
  resolveThreadModelConfig,
} from './configEdits.ts'
import { mergeProviderComposerControls } from './mergeProviderComposerControls.ts'

export type ModelPreference = Pick<ModelConfig, 'effort' | 'fast'>

/** Null removes the crew, undefined keeps it. */
type CrewChange = CrewBinding | null | undefined

/**
 * Functions that change a thread's configuration when the user edits its crew (its lead agent and the
 * helpers).
 */
export type ThreadCrewHandlers = {
  changeLead: (pick: ModelPick, options?: ModelPickOptions) => void
  /**
   * Leaving out the crew keeps the current one. A change of lead does the opposite and removes the
   * crew unless the options contain one.
   */
  patch: (patch: Partial<ThreadConfig>, crew?: CrewChange) => void
}

export type ThreadModelControlsInput = {
  thread: Thread
  agentStatus: AgentStatus | undefined
  hiddenModelIds?: readonly string[]
  /** The last used settings, keyed by model. */
  modelPreferences?: Readonly<Record<string, ModelPreference | undefined>>
  machineKey?: string
  onConfigChange: (config: ThreadConfig) => void
  onRecordModelPreference?: (model: string, preference: ModelPreference) => void
  receiveCrewHandlers?: (handlers: ThreadCrewHandlers) => void
}

/**
 * Builds the controls of a thread's composer, except for the crew's. Empty in terminal mode, because the
 * agent has its own controls there.
 */
export function buildThreadModelControls(input: ThreadModelControlsInput): ComposerControl[] {
  const { thread, agentStatus } = input
  const { agentKind, agentInstanceId, config, presentationMode } = thread
  if (!agentStatus || presentationMode === 'terminal') return []

  const inMode = resolvePresentationCapabilities(agentStatus.capabilities, presentationMode)
  const all = buildComposerCapabilities(agentKind, inMode, thread.sessionConfigOptions)
  // These are the completed settings, used for display and as the basis for edits. The stored
  // configuration stays separate, so that a patch can be applied with both at hand.
  const effective = normalizeProviderModelConfig(
    agentKind,
    resolveThreadModelConfig(agentKind, config, all),
    all.models,
  )
  // Hidden models are removed first, and then the selected one is put back from the full list.
  // Otherwise a thread that uses a hidden model would have no entry for it in the menu.
  const capabilities = keepSelectedModel(removeHiddenModels(all, input.hiddenModelIds), all, effective.model)
  const owner = { agentKind, presentationMode, ...(agentInstanceId && { agentInstanceId }) }
  // An empty effort is left out, but a fast value of false is kept, since turning fast mode off is
  // a choice too. An empty effort with fast off is recorded as just fast off.
  const remember = (model: string, { effort, fast }: ModelPreference) =>
    input.onRecordModelPreference?.(model, { ...(effort && { effort }), ...(fast !== undefined && { fast }) })

  function applyPatch(patch: Partial<ThreadConfig>, origin?: ConfigEditOrigin, crew?: CrewChange): void {
    const next = applyConfigPatch({ previous: config, effective, patch, origin, capabilities, owner })
    // Null only deletes the crew if the stored configuration holds a crew binding, and undefined
    // falls through both branches.
    if (crew) next.crew = crew
    else if (crew === null && crewBindingFromConfig(config)) delete next.crew
    // An edit that changes nothing ends here, so it neither notifies the caller nor records a
    // preference.
    if (threadConfigsEqual(next, config)) return
    input.onConfigChange(next)
    remember(next.model, next)
  }

  function changeModel(pick: ModelPick, { crew, ...asked }: ModelPickOptions = {}): void {
    // The current model is looked up in the full list because it may be hidden, while the pick is
    // checked against the models on offer.
    const current = normalizeProviderModelConfig(agentKind, config, all.models)
    const picked = normalizeProviderModelConfig<ThreadConfig>(
      agentKind,
      { model: pick.model },
      capabilities.models,
    )
    const { model } = picked

    // One family is enough, whether of the new or the current model, so leaving a family for a
    // single model takes this path too.
    if (findModelFamily(capabilities, model) ?? findModelFamily(capabilities, current.model)) {
      const isFamily = pick.selectionIntent === 'family'
      const patch = resolveFamilySelection(capabilities, config, {
        kind: isFamily ? 'family' : 'model',
        model,
      })
      // Unset and empty options are dropped, or they would overwrite what the family logic has
      // resolved. A value of false remains.
      const given = Object.fromEntries(
        Object.entries(asked).filter(([, value]) => value !== undefined && value !== ''),
      )
      if (patch) applyPatch({ ...patch, ...given }, isFamily ? 'family-resolved' : 'raw-pick', crew ?? null)
      // Returns even without a patch, so a pick that the family logic can't resolve changes
      // nothing.
      return
    }

    // If fast mode is only implied by the id of the previous model, it isn't in the configuration. Store it
    // as a preference for that model, so that it is on again when the user returns to the model.
    if (current.model !== model && current.fast && !config.fast)
      remember(current.model, { effort: config.effort, fast: true })
    const remembered = input.modelPreferences?.[model]
    // If normalizing changed the picked id, the speed comes from that id. Picking the current
    // model again keeps its speed, and any other pick implies none.
    const impliedFast =
      model !== pick.model ? picked.fast : model === current.model ? current.fast : undefined
    // What the pick asks for comes first, then the remembered settings, then the implied speed. A
    // remembered false therefore beats an implied true. An empty context size counts as not given,
    // and the current size is kept.
    const preferred = {
      effort: asked.effort ?? remembered?.effort,
      contextSize: asked.contextSize || effective.contextSize,
      fast: asked.fast ?? remembered?.fast ?? impliedFast,
    }
    // The setting is only written when workflows are on and the new model lacks them, so other
    // picks leave it out of the patch.
    const losesWorkflows = effective.workflows && !isWorkflowModel(capabilities, model)
    const patch = {
      ...defaultModelConfig(capabilities, model, preferred, agentKind),
      ...(losesWorkflows && { workflows: false }),
    }
    applyPatch(patch, 'raw-pick', crew ?? null)
  }

  // Hands out the same functions that the controls use, so crew edits follow the same rules. They
  // are passed anew on each build, because older ones still hold the previous configuration.
  input.receiveCrewHandlers?.({
    changeLead: changeModel,
    patch: (patch, crew) => applyPatch(patch, undefined, crew),
  })

  // A thread that is launching can still be edited, even though it can't resume with a new
  // configuration yet.
  const isDisabled = !thread.canResumeWithConfig && thread.status !== 'launching'
  // Without a session there is nothing to reload, so a change of context size needs no
  // confirmation.
  const reloadsSession =
    thread.sessionRef !== undefined && capabilities.contextSizeChangeReloadsSession === true
  const controls = buildModelPickerControls({
    ...effective,
    providers: [{ kind: agentKind, label: agentStatus.label, icon: agentStatus.icon, capabilities }],
    selectedAgentKind: agentKind,
    lockedAgentKind: agentKind,
    capabilities,
    presentationMode,
    machineKey: input.machineKey,
    isDisabled,
    includeWorkflowsToggle: true,
    confirmContextChange: reloadsSession,
    contextSizeReloadStopsSubagents: reloadsSession && capabilities.contextSizeReloadStopsSubagents,
    onProviderModelChange: changeModel,
    onConfigPatch: applyPatch,
  })
  // The merge gets the stored configuration, not the completed one, but its edits go through the
  // same patch function.
  return mergeProviderComposerControls(controls, {
    agentKind,
    capabilities,
    config,
    presentationMode,
    isDisabled,
    onConfigChange: applyPatch,
  })
}
