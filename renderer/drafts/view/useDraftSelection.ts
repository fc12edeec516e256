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
  catchUpProjectDraft,
  type DraftChoices,
  draftChoices,
  setDraftChoices,
  type ToolFlags,
  ToolFlagsSchema,
  useDraftChoices,
  watchDraftReturns,
} from '../../threads/submissions/draftChoices.ts'
import { crewScopeFor, useCrewsForScope } from '../../thread-pane/crews/useCrewsForScope.ts'
import { followSavedCrew } from './draftCrew.ts'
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
 * The draft's agent and configuration. Until the user picks something they are derived, so they follow agents that
 * are found late and defaults that change; only picks are stored.
 */
export function useDraftSelection(props: AgentChoiceProps) {
  const { project, agentStatuses, chatOnly, draftSelection } = props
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
      : storedSelection(project.id),
  )
  const known = useRef(own)
  /** What the project's next text starts with, once the one that was here has left from another window. */
  const [next, setNext] = useState<DraftSelection>()
  const last = own ?? next ?? props.lastDraftConfig
  const [standIn, setStandIn] = useState(() => (draftSelection ? undefined : storedStandIn(project.id)))
  const [picked, setPicked] = useState(standIn?.shown)
  const [isContextTouched, setContextTouched] = useState(false)
  const [ownTools, setOwnTools] = useState<ToolFlags>({})
  const { tools: projectTools = {} } = useDraftChoices(draftSelection ? undefined : project.id)
  const tools = draftSelection ? ownTools : projectTools
  const [worktreeMode, setWorktreeMode] = useState(worktreeModeOf(last))

  const { crews } = useCrewsForScope(crewScopeFor(project.location, project.remoteServerId))

  const ownMode = draftSelection?.initial.presentationMode
  const lastPresentationModeByAgent = ownMode
    ? Object.fromEntries(agents.map(({ kind }) => [kind, ownMode]))
    : preferences.lastPresentationModeByAgent
  const defaults = { ...preferences, hiddenModels, lastPresentationModeByAgent }
  const context = { agents, defaults, chatOnly }
  const hasOwnSize = isContextTouched || (last?.agentKind === picked?.agentKind && Boolean(last?.contextSize))
  const chosen =
    picked && agentInMode(agents, picked)
      ? hasOwnSize
        ? picked
        : followDefaultContextSize(picked, context)
      : followSavedCrew(startSelection(context, last, Boolean(own)), context, own ? [] : crews)
  const agent = chosen && agentInMode(agents, chosen)
  const selection = chosen && selectionInEffect(chosen, context)

  function changeTools(change: (flags: ToolFlags) => ToolFlags): void {
    if (draftSelection) return setOwnTools(change)
    const next = change(draftChoices(project.id).tools ?? {})
    // A choice of nothing would count as one: another tab's text would come without its worktree.
    setDraftChoices(project.id, { tools: Object.keys(next).length > 0 ? next : undefined })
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
    getComposerDraftStore()?.saveSelection('project', project.id, record)
    known.current = storedSelection(project.id)
    useAppStore.getState().updateProjectDraftConfig(project.id, record)
    setProjectDraftConfigOnHost(project.id, record)
  }

  function show(next: Selection, nextStandIn?: DraftChoices['standIn']): void {
    setPicked(next)
    setStandIn(nextStandIn)
    if (!draftSelection) setDraftChoices(project.id, { standIn: nextStandIn })
  }

  function commit(step: SelectionStep, { suppressFailureToast = false } = {}): boolean {
    if (step === 'refused' && !suppressFailureToast) toast.danger(t("This combination isn't available."))
    if (!chosen || !step || step === 'refused') return false
    show(step)
    if (!draftSelection) rememberForAgents(standIn?.own ?? chosen, step)
    persist(step)
    return true
  }

  function startAnew(stored: DraftSelection | null, nextStandIn?: DraftChoices['standIn']): void {
    known.current = stored
    const start = nextSelection(project.id)
    setOwn(stored)
    setNext(start)
    setPicked(nextStandIn?.shown)
    setStandIn(nextStandIn)
    setContextTouched(false)
    setWorktreeMode(worktreeModeOf(stored ?? start ?? props.lastDraftConfig))
  }

  // The draft is everybody's: what another window has chosen for its text must not be lost here.
  const followOthers = useEffectEvent(() => {
    if (draftSelection) return
    catchUpProjectDraft(project.id)
    const stored = storedSelection(project.id)
    if (isSameData(stored, known.current)) return
    startAnew(stored)
    if (standIn) setDraftChoices(project.id, { standIn: undefined })
  })
  const followReturn = useEffectEvent((projectId: string) => {
    if (!draftSelection && projectId === project.id)
      startAnew(storedSelection(projectId), storedStandIn(projectId))
  })
  useEffect(() => {
    const listener = () => followOthers()
    window.addEventListener('storage', listener)
    const stopWatching = watchDraftReturns((projectId) => followReturn(projectId))
    return () => {
      window.removeEventListener('storage', listener)
      stopWatching()
    }
  }, [])

  // A caller that keeps the selection and came without a model learns which one the draft starts with.
  const lackedModel =
    draftSelection && !draftSelection.initial.config.model ? selection?.config.model : undefined
  const tellStart = useEffectEvent(() => chosen && persist(chosen))
  useEffect(() => {
    if (lackedModel) tellStart()
  }, [lackedModel])

  return {
    agents,
    /** As it is in the chosen presentation mode. */
    agent,
    /** With what takes effect in that mode. */
    selection,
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
      const own = standIn?.own.presentationMode === mode ? standIn.own : undefined
      const isBack = own && agentInMode(agents, own)
      const next = isBack ? own : changeDraftPresentationMode(chosen, context, mode)
      if (next && next !== 'refused' && next.agentKind !== chosen.agentKind) {
        // Nobody has picked that agent: neither the project's next thread nor the way back may get it.
        show(next, isBack ? undefined : { own: chosen, shown: next })
        if (draftSelection) persist(next)
        return
      }
      // Kept at once: the draft's record has no place for it, and another thread is only a press away.
      if (commit(next) && !draftSelection)
        useSharedSettingsStore.getState().setLastPresentationMode(chosen.agentKind, mode)
    },
    changeWorktreeMode(mode: WorktreeMode): void {
      setWorktreeMode(mode)
      if (chosen) persist(standIn?.own ?? chosen, mode)
    },
    /** What the launch sends. */
    launchConfig: selection && {
      ...selection.config,
      ...tools,
      ...(agent &&
        tools.workflows && { workflows: isWorkflowModel(agent.capabilities, selection.config.model) }),
      ...(selection.crew !== undefined && { crew: selection.crew }),
    },
  }
}

const storedSelection = (projectId: string): DraftSelection | null =>
  getComposerDraftStore()?.selection('project', projectId) ?? null

const storedStandIn = (projectId: string) =>
  isUnwritten(projectId) ? undefined : draftChoices(projectId).standIn

/** Plan mode is for one prompt only. */
function nextSelection(projectId: string): DraftSelection | undefined {
  const last = getProject(projectId)?.lastDraftConfig
  return last?.mode === 'plan' ? { ...last, mode: 'agent' } : last
}

const worktreeModeOf = (selection: DraftSelection | undefined): WorktreeMode =>
  selection?.worktreeMode ? 'new' : 'none'

export const isUnwritten = (projectId: string): boolean =>
  isEmptyDraft(useAppStore.getState().draftContents[projectId] ?? emptyDraft)

/** An agent that is left keeps its configuration, and a model its effort and speed, for when they are picked again. */
function rememberForAgents(previous: Selection, { agentKind, config }: Selection): void {
  const settings = useSharedSettingsStore.getState()
  const { providerConfigs, providerModelPreferences: all } = settings
  const kept = providerConfigs[previous.agentKind]
  if (
    previous.agentKind !== agentKind &&
    previous.config.model &&
    !(kept && threadConfigsEqual(kept, previous.config))
  )
    settings.setProviderConfigs({ ...providerConfigs, [previous.agentKind]: previous.config })

  const { model, effort, fast } = config
  const known = all[agentKind]?.[model]
  if (!model || (known?.effort === (effort || undefined) && known?.fast === fast)) return
  const preference = { ...(effort && { effort }), ...(fast !== undefined && { fast }) }
  settings.setProviderModelPreferences({ ...all, [agentKind]: { ...all[agentKind], [model]: preference } })
}
