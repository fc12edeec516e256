import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { isWorkflowModel } from '../../agents/modelOptions.ts'
import type { ConfigEditOrigin, ModelPick, ModelPickOptions } from '../../composer/types.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type {
  CrewBinding,
  DraftSelection,
  PresentationMode,
  ThreadConfig,
} from '../../contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../contracts/records/threads/threadConfigEquality.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { setProjectDraftConfigOnHost } from '../../remote/catalog/intents.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { useAppStore } from '../../state/app/store.ts'
import { emptyDraft, isEmptyDraft } from '../../state/drafts/draftContent.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { getProject } from '../../state/selectors/records.ts'
import {
  reloadProjectDraft,
  draftChoices,
  setDraftChoices,
  type ToolFlags,
  ToolFlagsSchema,
  useDraftChoices,
  watchDraftReturns,
} from '../../threads/submissions/draftChoices.ts'
import { crewScopeFor, useCrewsForScope } from '../../thread-pane/crews/useCrewsForScope.ts'
import { followSavedCrew } from './draftCrew.ts'
import { draftIdOf } from './draftIdOf.ts'
import {
  agentInMode,
  applyDraftConfigPatch,
  changeDraftPresentationMode,
  followDefaultContextSize,
  pickDraftModel,
  type Selection,
  selectionInEffect,
  type SelectionStep,
  startSelection,
} from './selection.ts'
import type { AgentChoiceProps } from './types.ts'

export type DraftSelectionState = ReturnType<typeof useDraftSelection>
export type WorktreeMode = 'none' | 'new' | 'new-with-changes'

/**
 * Manages the draft's agent and configuration. Only the user's selections are stored. Until there is one, the
 * values are derived, so that they change when an agent is detected late, or when the defaults change.
 */
export function useDraftSelection(props: AgentChoiceProps) {
  const { project, agentStatuses, chatOnly, draftSelection } = props
  const draftId = draftIdOf(props)
  const disabledAgents = useHostSetting(project.remoteServerId, 'disabledAgents')
  const hiddenModels = useHostSetting(project.remoteServerId, 'hiddenModels')
  const preferences = useSharedSettingsStore(
    useShallow((settings) => ({
      providerConfigs: settings.providerConfigs,
      providerModelPreferences: settings.providerModelPreferences,
      lastPresentationModeByAgent: settings.lastPresentationModeByAgent,
    })),
  )
  const agents = useMemo(
    () => agentStatuses.filter(({ installed, kind }) => installed && !disabledAgents.includes(kind)),
    [agentStatuses, disabledAgents],
  )
  const [own, setOwn] = useState(() =>
    draftSelection
      ? { ...draftSelection.initial.config, agentKind: draftSelection.initial.agentKind }
      : storedSelection(draftId),
  )
  const known = useRef(own)
  /** The agent and configuration for the next draft, after another window has sent the current one. */
  const [next, setNext] = useState<DraftSelection>()
  const last = own ?? next ?? props.lastDraftConfig
  const [picked, setPicked] = useState<Selection>()
  const [isContextTouched, setContextTouched] = useState(false)
  const [ownTools, setOwnTools] = useState<ToolFlags>({})
  const { tools: projectTools = {} } = useDraftChoices(draftSelection ? undefined : draftId)
  const tools = draftSelection ? ownTools : projectTools
  const [worktreeMode, setWorktreeMode] = useState(worktreeModeOf(last))

  const { crews } = useCrewsForScope(crewScopeFor(project.location, project.remoteServerId))

  const ownMode = draftSelection?.initial.presentationMode
  const lastPresentationModeByAgent = ownMode
    ? Object.fromEntries(agents.map(({ kind }) => [kind, ownMode]))
    : preferences.lastPresentationModeByAgent
  const defaults = { ...preferences, hiddenModels, lastPresentationModeByAgent }
  const context = { agents, defaults, chatOnly, projectId: project.id }
  const hasOwnSize = isContextTouched || (last?.agentKind === picked?.agentKind && Boolean(last?.contextSize))
  const chosen =
    picked && agentInMode(agents, picked)
      ? hasOwnSize
        ? picked
        : followDefaultContextSize(picked, context)
      : followSavedCrew(startSelection(context, last, Boolean(own)), context, own ? [] : crews)
  const agent = chosen && agentInMode(agents, chosen)
  const selection = chosen && selectionInEffect(chosen, context)
  const wantedKind = draftSelection ? undefined : (picked ?? own)?.agentKind
  const isReplaced =
    chosen !== undefined &&
    wantedKind !== undefined &&
    wantedKind !== chosen.agentKind &&
    !disabledAgents.includes(wantedKind)

  function changeTools(change: (flags: ToolFlags) => ToolFlags): void {
    if (draftSelection) return setOwnTools(change)
    const next = change(draftChoices(draftId).tools ?? {})
    // Store undefined instead of an empty object. Other tabs would take the object for a new selection, and
    // drop their own, such as the selected worktree.
    setDraftChoices(draftId, { tools: Object.keys(next).length > 0 ? next : undefined })
  }

  function persist(next: Selection, mode = worktreeMode): void {
    const { agentKind, crew } = next
    const config = { ...next.config, ...(crew !== undefined && { crew }) }
    if (draftSelection) {
      const { agentKind: firstKind, agentInstanceId } = draftSelection.initial
      return draftSelection.onChange({
        agentKind,
        ...(agentKind === firstKind && { agentInstanceId }),
        ...(ownMode && { presentationMode: next.presentationMode }),
        config,
      })
    }
    const record = { ...config, agentKind, worktreeMode: mode !== 'none' }
    getComposerDraftStore()?.saveSelection('project', draftId, record)
    known.current = storedSelection(draftId)
    useAppStore.getState().updateProjectDraftConfig(project.id, record)
    setProjectDraftConfigOnHost(project.id, record)
  }

  function commit(step: SelectionStep, { suppressFailureToast = false } = {}): boolean {
    if (step === 'refused' && !suppressFailureToast) toast.danger(t("This combination isn't available."))
    if (!chosen || !step || step === 'refused') return false
    setPicked(step)
    if (!draftSelection) rememberForAgents(chosen, step, project.id)
    persist(step)
    return true
  }

  function startAnew(stored: DraftSelection | null): void {
    known.current = stored
    const start = nextSelection(project.id)
    setOwn(stored)
    setNext(start)
    setPicked(undefined)
    setContextTouched(false)
    setWorktreeMode(worktreeModeOf(stored ?? start ?? props.lastDraftConfig))
  }

  // All windows share the draft, so apply what the user has selected in another one.
  const followOthers = useEffectEvent(() => {
    if (draftSelection) return
    reloadProjectDraft(draftId)
    const stored = storedSelection(draftId)
    if (!isSameData(stored, known.current)) startAnew(stored)
  })
  const followReturn = useEffectEvent((returnedId: string) => {
    if (!draftSelection && returnedId === draftId) startAnew(storedSelection(draftId))
  })
  useEffect(() => {
    const listener = () => followOthers()
    window.addEventListener('storage', listener)
    const stopWatching = watchDraftReturns((returnedId) => followReturn(returnedId))
    return () => {
      window.removeEventListener('storage', listener)
      stopWatching()
    }
  }, [])

  // If the caller stores this draft's agent and model but has no model yet, tell the caller which one is
  // preselected.
  const lackedModel =
    draftSelection && !draftSelection.initial.config.model ? selection?.config.model : undefined
  const tellStart = useEffectEvent(() => chosen && persist(chosen))
  useEffect(() => {
    if (lackedModel) tellStart()
  }, [lackedModel])

  return {
    agents,
    /** The selected agent, with its capabilities in the selected mode (chat or terminal). */
    agent,
    /** The selected agent's kind, with the configuration that takes effect in the selected mode. */
    selection,
    /**
     * The agent that the user has selected for this draft, if it is no longer installed and `agent` replaces
     * it.
     */
    missingAgentKind: isReplaced ? wantedKind : undefined,
    tools,
    worktreeMode,

    patch(patch: Partial<ThreadConfig>, origin?: ConfigEditOrigin, crew?: CrewBinding | null): void {
      const tool = ToolFlagsSchema.keyof().options.find((key) => key in patch)
      if (tool) return changeTools((flags) => ({ ...flags, [tool]: patch[tool] === true }))
      if (!chosen) return
      if ('contextSize' in patch) setContextTouched(true)
      commit({
        ...applyDraftConfigPatch(chosen, context, patch, origin),
        ...(crew !== undefined && { crew }),
      })
    },
    pickModel(pick: ModelPick, options: ModelPickOptions & { suppressFailureToast?: boolean } = {}): boolean {
      changeTools(({ workflows: _workflows, ...flags }) => flags)
      if (options.contextSize) setContextTouched(true)
      return commit(chosen && pickDraftModel(chosen, context, pick, options), options)
    },
    changePresentationMode(mode: PresentationMode): void {
      if (!chosen) return
      // Store the presentation mode now, because the draft's record doesn't contain it, and the user may open
      // another thread next.
      if (commit(changeDraftPresentationMode(chosen, context, mode)) && !draftSelection)
        useSharedSettingsStore.getState().setLastPresentationMode(chosen.agentKind, mode)
    },
    changeWorktreeMode(mode: WorktreeMode): void {
      setWorktreeMode(mode)
      if (chosen) persist(chosen, mode)
    },
    /** The configuration with which the thread starts. */
    launchConfig: selection && {
      ...selection.config,
      ...tools,
      ...(agent &&
        tools.workflows && { workflows: isWorkflowModel(agent.capabilities, selection.config.model) }),
      ...(selection.crew !== undefined && { crew: selection.crew }),
    },
  }
}

const storedSelection = (draftId: string): DraftSelection | null =>
  getComposerDraftStore()?.selection('project', draftId) ?? null

/**
 * Returns the agent and configuration for the project's next thread. Plan mode is turned off, because it
 * applies to one prompt only.
 */
function nextSelection(projectId: string): DraftSelection | undefined {
  const last = getProject(projectId)?.lastDraftConfig
  return last?.mode === 'plan' ? { ...last, mode: 'agent' } : last
}

const worktreeModeOf = (selection: DraftSelection | undefined): WorktreeMode =>
  selection?.worktreeMode ? 'new' : 'none'

export const isUnwritten = (draftId: string): boolean =>
  isEmptyDraft(useAppStore.getState().draftContents[draftId] ?? emptyDraft)

/**
 * Stores the previous agent's configuration, and the effort and speed of a model, for when the user selects
 * them again.
 */
function rememberForAgents(previous: Selection, { agentKind, config }: Selection, projectId: string): void {
  const settings = useSharedSettingsStore.getState()
  const { providerConfigs, providerModelPreferences: all } = settings
  const kept = providerConfigs[previous.agentKind]
  if (
    previous.agentKind !== agentKind &&
    previous.config.model &&
    !(kept?.projectId === projectId && threadConfigsEqual(kept, previous.config))
  )
    settings.setProviderConfigs({
      ...providerConfigs,
      [previous.agentKind]: { ...previous.config, projectId },
    })

  const { model, effort, fast } = config
  const known = all[agentKind]?.[model]
  if (!model || (known?.effort === (effort || undefined) && known?.fast === fast)) return
  const preference = { ...(effort && { effort }), ...(fast !== undefined && { fast }) }
  settings.setProviderModelPreferences({ ...all, [agentKind]: { ...all[agentKind], [model]: preference } })
}
