import { useRef, useState } from 'react'
import { hasPlanMode } from '../../agents/modelOptions.ts'
import { agentAuthMissing } from '../../agents/presentationStatus.ts'
import { pickedElementSegments } from '../../composer/attachments/pickedElementSegments.ts'
import type { ConfigChange, SlashCommandAction } from '../../composer/builtInSlashCommands.ts'
import { useClientContextCapture } from '../../composer/clientContextCapture.ts'
import {
  prepareSlashSegments,
  resolveLeadingChange,
  resolveLocalSlashAction,
} from '../../composer/input/slash/prepareSlashSegments.ts'
import { requestComposerControl } from '../../composer/useComposerControlRequests.ts'
import type { ComposerDraft } from '../../composer/useComposerDraft.ts'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { useIsProjectUnreachable } from '../../projects/machines/useProjectMachines.ts'
import { hasPromptContent, segmentsToPromptText, setQuotesApart } from '../../runtime/values/segments.ts'
import { isFastAvailable } from '../../agents/threadConfig/threadConfigFields.ts'
import { getLaunchedThread } from '../../state/selectors/records.ts'
import { attachmentSegments } from '../../state/drafts/draftAttachments.ts'
import type { DraftExperimentStart } from '../experiment/startDraftExperiment.ts'
import type { DraftExperimentCandidate } from '../experiment/useDraftExperiment.ts'
import { forgetDraftChoices } from '../../threads/submissions/draftChoices.ts'
import { draftIdOf } from './draftIdOf.ts'
import { submitDraftLaunch } from './submitDraftLaunch.ts'
import type { DraftLaunchRequest, ThreadDraftViewProps } from './types.ts'
import { useDraftVoiceStart } from './useDraftVoiceStart.ts'
import type { DraftSelectionState } from './useDraftSelection.ts'
import type { DraftWorktree } from './useDraftWorktree.ts'

type Draft = {
  composerKey: string
  choice: DraftSelectionState
  worktree: DraftWorktree
  content: ComposerDraft
  commands: readonly SlashCommandEntry[]
  /** The agents that get the prompt in experiment mode. Undefined in any other mode. */
  candidates: readonly DraftExperimentCandidate[] | undefined
}

/** Handles sending a draft, which either runs a command of the composer or starts the thread. */
export function useDraftSubmit(props: ThreadDraftViewProps, draft: Draft) {
  const { project, onStart } = props
  const { choice, content, candidates } = draft
  const captureClientContext = useClientContextCapture()
  const [isSubmitting, setSubmitting] = useState(false)
  /**
   * Whether the draft is being sent. This is a ref, because the user may press Enter again before the next
   * render.
   */
  const isRunning = useRef(false)
  const startedId = useRef<string>(undefined)
  const choiceReason = useBlockedReason(props, choice)
  const blockedReason = candidates ? experimentBlockedReason(candidates, draft.worktree) : choiceReason

  const voice = useDraftVoiceStart(draft.composerKey)
  const { selection, launchConfig: config } = choice

  /** Shows why the draft can't be sent. Enter also works while the Send button is disabled. */
  function tellReason(): void {
    if (blockedReason) toast.info(blockedReason)
  }

  async function submit(): Promise<void> {
    if (isRunning.current || voice.isActive) return
    if (!selection) return tellReason()
    const written = content.read()
    const { agent } = choice
    const slash = {
      ...selection,
      canPlan: hasPlanMode(agent?.capabilities),
      supportsFast: agent !== undefined && isFastAvailable(agent.capabilities, selection.config.model),
    }
    const typed = prepareSlashSegments(written.segments, draft.commands, slash)
    const change = resolveLeadingChange(typed, slash)
    const segments = [
      ...attachmentSegments(written.attachments),
      ...pickedElementSegments(written.attachments, selection.presentationMode),
      ...setQuotesApart(change?.segments ?? typed),
    ]
    const prompt = segmentsToPromptText(segments)
    if (!hasPromptContent(prompt, segments)) return
    const action = change ? undefined : resolveLocalSlashAction(prompt, slash)
    if (action) {
      content.replace({ ...written, segments: [] })
      return runLocalAction(action, draft)
    }
    if (blockedReason) return tellReason()
    const adapt = (given: ThreadConfig) => (change ? changeConfig(given, change.action) : given)
    if (candidates) {
      const adapted = candidates.map((candidate) => ({ ...candidate, config: adapt(candidate.config) }))
      await startExperiment({ prompt, segments, candidates: adapted, content: written })
    } else await launch({ prompt, segments }, adapt)
  }

  async function startExperiment(start: Omit<DraftExperimentStart, 'project' | 'baseBranch'>): Promise<void> {
    const baseBranch = draft.worktree.branch
    if (!baseBranch) return
    isRunning.current = true
    setSubmitting(true)
    await import('../experiment/startDraftExperiment.ts')
      .then(({ startDraftExperiment }) => startDraftExperiment({ ...start, project, baseBranch }))
      .finally(() => {
        isRunning.current = false
        setSubmitting(false)
      })
  }

  async function launch(
    message: Pick<DraftLaunchRequest, 'prompt' | 'segments' | 'threadId'>,
    adapt = (given: ThreadConfig) => given,
  ): Promise<boolean> {
    if (isRunning.current || blockedReason || !selection || !config) return false
    isRunning.current = true
    setSubmitting(true)
    const { agentKind, presentationMode } = selection
    const { lastPresentationModeByAgent, setLastPresentationMode } = useSharedSettingsStore.getState()
    const hasModeChoice =
      (choice.agent?.capabilities.presentationModes?.length ?? 0) > 1 &&
      !props.chatOnly &&
      !props.draftSelection
    if (hasModeChoice && lastPresentationModeByAgent[agentKind] !== presentationMode)
      setLastPresentationMode(agentKind, presentationMode)
    return submitDraftLaunch({
      project,
      draftId: draftIdOf(props),
      request: {
        ...message,
        agentKind,
        config: adapt(config),
        presentationMode,
        ...draft.worktree.requestFields(),
      },
      content: content.read(),
      isOffRecord: props.isolatedDraft !== undefined || message.threadId !== undefined,
      onStart(request) {
        startedId.current = request.threadId
        // Forget the worktree and tools that were chosen for a voice conversation, so that they don't apply
        // to the next thread. For other launches, this happens when the sent draft is removed.
        if (message.threadId) forgetDraftChoices(project.id)
        return onStart(request)
      },
      captureClientContext,
    }).finally(() => {
      isRunning.current = false
      setSubmitting(false)
    })
  }

  // A voice conversation needs the window that shows its thread, so the quick composer, for instance, can't
  // start one.
  const canTalk =
    selection?.presentationMode === 'gui' && !props.isolatedDraft && !props.quickComposer && !candidates
  const liveVoice =
    canTalk && (voice.isActive || !content.hasContent) ? choice.agent?.capabilities.liveVoice : undefined
  return {
    isSubmitting,
    /**
     * Returns the id of the thread that was started from this draft and is now shown in its place. Undefined
     * if the thread is shown in another window.
     */
    startedThreadId(): string | undefined {
      if (props.isolatedDraft) return props.isolatedDraft.startedThreadId?.()
      return props.quickComposer ? undefined : getLaunchedThread(startedId.current ?? '')?.id
    },
    blockedReason,
    isChoiceReady: choiceReason === undefined,
    submit: () => void submit().catch(showFailure),
    startVoice: liveVoice && (() => voice.start(liveVoice, (threadId) => launch({ prompt: '', threadId }))),
  }
}

/**
 * Applies a setting from the prompt's slash command, such as plan mode. It only affects the thread that is
 * started with this prompt.
 */
function changeConfig(config: ThreadConfig, change: ConfigChange): ThreadConfig {
  return change.kind === 'set-mode' ? { ...config, mode: change.mode } : { ...config, fast: true }
}

function runLocalAction(action: SlashCommandAction, { composerKey, choice }: Draft): void {
  const { agent, selection } = choice
  switch (action.kind) {
    case 'set-mode':
      return choice.patch({ mode: action.mode })
    case 'open-control':
      return requestComposerControl(
        composerKey,
        action.target === 'crew' && !selection?.crew ? 'model' : action.target,
      )
    case 'toggle-fast':
      if (agent && selection && isFastAvailable(agent.capabilities, selection.config.model))
        choice.patch({ fast: !selection.config.fast })
  }
}

function experimentBlockedReason(
  candidates: readonly unknown[],
  { branch }: DraftWorktree,
): string | undefined {
  if (candidates.length < 2) return t('Add a second candidate: choose its model, then press + above.')
  return branch ? undefined : t('An experiment needs a branch to start from.')
}

function useBlockedReason(
  { project, isDetectingAgents }: ThreadDraftViewProps,
  { agent, selection }: DraftSelectionState,
): string | undefined {
  const readOnlyReason = useReadOnlyReason(project.remoteServerId)
  const isUnreachable = useIsProjectUnreachable(project)
  if (readOnlyReason) return readOnlyReason
  if (isUnreachable) return t("The project's host is offline. Connect to it, then start the thread.")
  if (!agent)
    return isDetectingAgents ? t('Looking for agents…') : t('No agent is installed on this machine.')
  const { label } = agent
  // If the agent needs an adapter (a program that connects it to this app) that isn't installed, the message
  // can still be sent, because the host installs the adapter first.
  if (agent.requiredRegistryAgentId) return undefined
  // If the agent's models are known, let a message try, even if the agent counts as signed out: the user may
  // have signed in elsewhere, and otherwise the thread offers the sign-in.
  if (selection?.config.model) return undefined
  // Agents in a terminal ask for the sign-in themselves.
  return selection?.presentationMode === 'gui' && agentAuthMissing(agent)
    ? t('Sign in to {label} first.', { label })
    : t('{label} has no models to choose from.', { label })
}
