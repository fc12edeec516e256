/*
 * Turns the state of the draft's selection into what the composer offers: a list of controls on
 * one side, and slash commands with skills on the other. Changes that the user makes in the
 * controls go back through the selection's `patch` and `pickModel`, so no choice is stored here.
 * The request for skills is built in one exported function, and the result also says whether the
 * skills are resolved, which the draft's content waits for before it binds a leading skill.
 */
import { useMemo } from 'react'
import { useTextMemo } from '../../frame/text/memo.ts'
import { choosePresentationMode, supportsPresentationMode } from '../../agents/choosePresentationMode.ts'
import { buildComposerCapabilities } from '../../agents/composerCapabilities.ts'
import { hiddenModelsKeyOfEntry } from '../../agents/menu/providerEntries.ts'
import {
  getModelControlOptions,
  hasEffortChoice,
  hasPlanMode,
  keepSelectedModel,
  removeHiddenModels,
} from '../../agents/modelOptions.ts'
import { buildModelPickerControls } from '../../composer/controls/model/buildModelPickerControls.tsx'
import { mergeProviderComposerControls } from '../../composer/controls/model/mergeProviderComposerControls.ts'
import { hasSelectableModel, providerEntryForMode } from '../../composer/controls/model/pickerEntries.ts'
import { buildComposerSlashCommands } from '../../composer/input/slash/buildComposerSlashCommands.ts'
import { useEnsureRemoteAgentSlashCommands } from '../../composer/input/slash/useEnsureRemoteAgentSlashCommands.ts'
import type { ComposerControl } from '../../composer/types.ts'
import { crewSignal, useComposerControlRequests } from '../../composer/useComposerControlRequests.ts'
import { machineKeyOf } from '../../contracts/helpers/machineKey.ts'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import { locationHostPath } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSkillCommands } from '../../extensions/skills/useSkillCommands.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { useCrewControls } from '../../thread-pane/crews/useCrewControls.ts'
import { crewScopeFor } from '../../thread-pane/crews/useCrewsForScope.ts'
import { draftCrewOwner } from './draftCrew.ts'
import type { AgentChoiceProps } from './types.ts'
import type { DraftSelectionState } from './useDraftSelection.ts'

/**
 * Returns the composer's controls: for the model, the reasoning effort and the mode, and those that only the
 * selected agent has.
 */
export function useDraftControls(
  { project, chatOnly }: AgentChoiceProps,
  composerKey: string,
  choice: DraftSelectionState,
): ComposerControl[] {
  const { agents, agent, selection, tools, patch, pickModel } = choice
  // This hook and the ones below run before the early return, because React needs the same hooks
  // in each render. The function that it returns is applied last, to the finished list.
  const withCrew = useCrewControls(
    crewScopeFor(project.location, project.remoteServerId),
    Boolean(selection?.crew),
  )
  const hiddenModels = useHostSetting(project.remoteServerId, 'hiddenModels')
  const signals = useComposerControlRequests(composerKey)
  const { agentKind, presentationMode, config } = selection ?? {}
  const model = config?.model
  // In a chat-only draft, agents without the `gui` mode are left out. Agents that end up with no
  // selectable model are dropped at the end, after hidden models have been removed.
  const providers = useMemo(
    () =>
      agents
        .filter((status) => !chatOnly || supportsPresentationMode(status, 'gui'))
        .map((status) => {
          const entry = providerEntryForMode(
            status,
            choosePresentationMode(status, undefined, presentationMode),
          )
          // The key comes from the entry, not from the agent's status, because the entry depends
          // on the presentation mode.
          const shown = removeHiddenModels(entry.capabilities, hiddenModels[hiddenModelsKeyOfEntry(entry)])
          // Only the selected agent passes its model on, so that a model in use can stay in the
          // list after the user hides it. If the draft uses `elm` with `codex`, a hidden `elm` is
          // kept for `codex` but not for another agent.
          const kept = status.kind === agentKind ? model : undefined
          return { ...entry, capabilities: keepSelectedModel(shown, entry.capabilities, kept) }
        })
        .filter(hasSelectableModel),
    [agents, chatOnly, presentationMode, hiddenModels, agentKind, model],
  )
  // Without a usable agent there is nothing to configure, so the composer gets an empty list.
  if (!agent || !config) return []

  const capabilities = buildComposerCapabilities(agent.kind, agent.capabilities, undefined)
  const controls = buildModelPickerControls({
    ...config,
    workflows: tools.workflows,
    providers,
    selectedAgentKind: agent.kind,
    capabilities,
    presentationMode,
    machineKey: machineKeyOf(project.location),
    includeWorkflowsToggle: true,
    onProviderModelChange: pickModel,
    onConfigPatch: patch,
  })
  // The signals are added after the merge, so that they also reach controls that the merge
  // contributes. They let a request made for this composer's key open the model or effort control;
  // other kinds pass through unchanged.
  const all = mergeProviderComposerControls(controls, {
    agentKind: agent.kind,
    capabilities,
    config,
    presentationMode,
    onConfigChange: patch,
  }).map((control) => {
    if (control.kind === 'provider-model') return { ...control, openSignal: signals.model }
    return control.kind === 'effort-context' ? { ...control, openSignal: signals.effort } : control
  })
  const crewOwner = draftCrewOwner(choice, composerKey, crewSignal(signals))
  return crewOwner ? withCrew(all, crewOwner) : all
}

/**
 * Returns the request for the list of skills in a draft. All callers must send the same request, so that the
 * host scans the skills only once.
 */
export function draftSkillPlace(project: Project, selection: DraftSelectionState['selection']) {
  // These defaults match those in `useDraftSlashCommands`, so a draft without a selection is
  // described in the same way in both places.
  const { agentKind = '', presentationMode = 'gui' } = selection ?? {}
  const { location: projectLocation, pluginOverrides } = project
  return { projectLocation, agentKind, presentationMode, ...(pluginOverrides && { pluginOverrides }) }
}

/**
 * While `areSkillsKnown` is false, a skill that is missing from `commands` may still turn up.
 * `useDraftContent` therefore holds back a prepared text that starts with a skill.
 */
export type DraftSlashCommands = { commands: SlashCommandEntry[]; areSkillsKnown: boolean }

export function useDraftSlashCommands(
  project: Project,
  { agent, selection }: DraftSelectionState,
): DraftSlashCommands {
  const { agentKind = '', presentationMode = 'gui', config } = selection ?? {}
  const model = config?.model ?? ''
  const capabilities = agent?.capabilities
  const {
    commands: skillCommands,
    switchedOff,
    resolved,
  } = useSkillCommands(draftSkillPlace(project, selection))
  // Without an agent the kind may be an empty string, so the last argument tells the hook whether
  // there is one to ask about.
  useEnsureRemoteAgentSlashCommands(project.remoteServerId, agentKind, agent !== undefined)
  const folder = locationHostPath(project.location)
  // The dependencies are the single values that the list uses, not the whole selection, so that a
  // change of the effort alone doesn't call for a new list.
  const commands = useTextMemo(
    () =>
      buildComposerSlashCommands(undefined, capabilities?.slashCommands, {
        agentKind,
        presentationMode,
        skillCommands,
        switchedOff,
        disabledSkillNames: capabilities?.disabledSkillNames,
        hasEffort: hasEffortChoice(capabilities, model),
        canPlan: hasPlanMode(capabilities),
        supportsFast: capabilities && getModelControlOptions(capabilities, model).fast.available,
        folder,
      }),
    [agentKind, presentationMode, skillCommands, switchedOff, capabilities, model, folder],
  )
  return { commands, areSkillsKnown: resolved }
}
