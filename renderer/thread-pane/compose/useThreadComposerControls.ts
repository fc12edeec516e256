/*
 * Gathers what a thread's composer offers: its controls, its slash commands and the key for its
 * skills. The hooks combine the thread's record with the agent's reported capabilities, the host's
 * settings and the settings shared between threads. Changes go the other way through callbacks,
 * which write the config to the thread and the preferences for a model to the shared settings.
 * `useThreadSkillPlace` has to run before `useThreadSlashCommands`, which takes its result.
 */
import { useEffect, useMemo } from 'react'
import { useTextMemo } from '../../frame/text/memo.ts'
import { hiddenModelsKeyFor } from '../../agents/menu/providerEntries.ts'
import { getModelControlOptions, hasEffortChoice, hasPlanMode } from '../../agents/modelOptions.ts'
import {
  buildThreadModelControls,
  type ModelPreference,
  type ThreadCrewHandlers,
} from '../../composer/controls/model/buildThreadModelControls.ts'
import { buildComposerSlashCommands } from '../../composer/input/slash/buildComposerSlashCommands.ts'
import { useEnsureRemoteAgentSlashCommands } from '../../composer/input/slash/useEnsureRemoteAgentSlashCommands.ts'
import type { ComposerControl } from '../../composer/types.ts'
import { crewSignal, useComposerControlRequests } from '../../composer/useComposerControlRequests.ts'
import { machineKeyOf } from '../../contracts/helpers/machineKey.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import { locationHostPath, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import { crewBindingFromConfig } from '../../contracts/records/agents/crewBinding.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useSkillCommands } from '../../extensions/skills/useSkillCommands.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useProject } from '../../state/selectors/records.ts'
import { applyThreadConfigChange } from '../../threads/actions/input/applyThreadConfigChange.ts'
import { takeOverChosenModel } from '../../threads/submissions/chosenModel.ts'
import { threadCrewOwner } from '../crews/threadCrewOwner.ts'
import { useCrewControls } from '../crews/useCrewControls.ts'
import { crewScopeFor } from '../crews/useCrewsForScope.ts'
import { canOpenSideChat } from '../side-chat/openSideChat.ts'

/**
 * Returns the composer's controls: model, effort, mode and the agent's own. Those for the model, the effort
 * and the crew contain a signal with which a command can open them.
 */
export function useThreadComposerControls(
  thread: Thread,
  agentStatus: AgentStatus | undefined,
  location: ProjectLocation,
): ComposerControl[] {
  const { id, agentKind, presentationMode } = thread
  // Hidden models are stored per agent and presentation mode, so the same agent can hide different
  // models in each mode.
  const hiddenKey = hiddenModelsKeyFor(agentKind, presentationMode)
  const hiddenModelIds = useHostSetting(thread.remoteServerId, 'hiddenModels')[hiddenKey]
  const modelPreferences = useSharedSettingsStore((settings) => settings.providerModelPreferences[agentKind])
  const signals = useComposerControlRequests(id)
  // Adopt a model that was chosen in another window. `reported` repeats this after each report from the host,
  // because a report doesn't always change `thread.config`: the page may have shown the thread before the
  // first report, and an earlier choice may hide the reported model.
  const reported = useAppStore(({ lastRuntimeConfigByThreadId }) => lastRuntimeConfigByThreadId[id])
  useEffect(() => takeOverChosenModel(id), [id, thread.config, reported])
  // Reduced to a boolean, so that a config change that keeps the crew doesn't by itself rebuild
  // the controls.
  const hasCrew = useMemo(() => crewBindingFromConfig(thread.config) !== undefined, [thread.config])
  const withCrew = useCrewControls(crewScopeFor(location, thread.remoteServerId), hasCrew)
  return useTextMemo(() => {
    // Filled by `receiveCrewHandlers` while the controls are being built. The callback has to run
    // before the check below, or the crew's controls would be left out.
    let crewHandlers: ThreadCrewHandlers | undefined
    const controls = buildThreadModelControls({
      thread,
      agentStatus,
      hiddenModelIds,
      modelPreferences,
      machineKey: machineKeyOf(location),
      // Expects the complete config, not just the changed fields.
      onConfigChange: (config) => applyThreadConfigChange(thread.id, config),
      onRecordModelPreference: (model, preference) =>
        recordModelPreference(thread.agentKind, model, preference),
      receiveCrewHandlers: (handlers) => (crewHandlers = handlers),
    }).map((control) => {
      // The signals are added to copies of the controls. A control of another kind passes through
      // unchanged.
      if (control.kind === 'provider-model') return { ...control, openSignal: signals.model }
      return control.kind === 'effort-context' ? { ...control, openSignal: signals.effort } : control
    })
    // The crew's controls need all three: a crew in the config, a known agent status, and the
    // handlers from the build above. If one is missing, the plain controls are returned.
    if (!hasCrew || !agentStatus || !crewHandlers) return controls
    return withCrew(controls, threadCrewOwner(thread, agentStatus, crewHandlers, crewSignal(signals)))
  }, [hasCrew, withCrew, thread, agentStatus, hiddenModelIds, modelPreferences, location, signals])
}

function recordModelPreference(agentKind: string, model: string, preference: ModelPreference): void {
  // Reads the current settings when called, not those of the last render, so that two changes in a
  // row don't undo each other. The copies keep the preferences of other agents and other models,
  // and only the entry for this model is replaced as a whole. An agent without preferences yet
  // starts from an empty record.
  const { providerModelPreferences: all, setProviderModelPreferences } = useSharedSettingsStore.getState()
  setProviderModelPreferences({ ...all, [agentKind]: { ...all[agentKind], [model]: preference } })
}

/**
 * Taken from the parameter of `useSkillCommands`, so that the two can't drift apart.
 */
type SkillPlace = Parameters<typeof useSkillCommands>[0]

/**
 * Returns what determines the list of skills: the project, the agent and whether it runs in a terminal. The
 * slash commands and the plugin mentions both use it, so that they share one request to the host.
 */
export function useThreadSkillPlace(
  { agentKind, presentationMode }: Thread,
  projectLocation: ProjectLocation,
  project: Project | undefined,
): SkillPlace {
  const { pluginOverrides } = project ?? {}
  // Keeps the same object until one of its parts changes. `pluginOverrides` is left out entirely
  // if the project has none, instead of being present as undefined.
  return useMemo(
    () => ({ projectLocation, agentKind, presentationMode, ...(pluginOverrides && { pluginOverrides }) }),
    [projectLocation, agentKind, presentationMode, pluginOverrides],
  )
}

/**
 * Builds the list of slash commands from the thread's own commands, those in the agent's
 * capabilities, and the skills. The capabilities and the current model also decide whether the
 * commands for effort, planning and fast mode are offered, so switching the model can change the
 * list.
 */
export function useThreadSlashCommands(
  thread: Thread,
  agentStatus: AgentStatus | undefined,
  skillPlace: SkillPlace,
): SlashCommandEntry[] {
  const { id, agentKind, presentationMode, slashCommands, remoteServerId } = thread
  const { model } = thread.config
  const project = useProject(thread.projectId)
  // Undefined while the project isn't known, and the list is then built without a folder.
  const folder = project && locationHostPath(project.location)
  const capabilities = agentStatus?.capabilities
  const { commands: skillCommands, switchedOff } = useSkillCommands(skillPlace)
  // The last argument is true if the thread has no commands of its own, whether the list is absent
  // or empty.
  useEnsureRemoteAgentSlashCommands(remoteServerId, agentKind, !slashCommands?.length)
  // Depends on the separate fields and not on `thread`, so that other changes to the thread don't
  // rebuild the list. A new input to the builder has to be added to the dependencies too.
  return useTextMemo(
    () =>
      buildComposerSlashCommands(slashCommands, capabilities?.slashCommands, {
        agentKind,
        presentationMode,
        skillCommands,
        switchedOff,
        disabledSkillNames: capabilities?.disabledSkillNames,
        supportsSideChat: canOpenSideChat(id, presentationMode),
        hasEffort: hasEffortChoice(capabilities, model),
        canPlan: hasPlanMode(capabilities),
        supportsFast: capabilities && getModelControlOptions(capabilities, model).fast.available,
        folder,
      }),
    [id, agentKind, presentationMode, slashCommands, skillCommands, switchedOff, capabilities, model, folder],
  )
}
