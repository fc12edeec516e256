/*
 * Decides what a thread's composer does on Enter, on its buttons and on the alternative shortcut.
 * The hook reads the thread's status, its first open request, the host's follow-up setting and the
 * reasons that block input, and derives a few flags from them. These flags drive both the button
 * and the placeholder, so the two agree. Text goes from the draft through `send`, which may treat
 * it as an answer, to `submit`, which passes it to `submitComposerInput` together with callbacks
 * that prepare the terminal and empty the composer.
 */
import type { RefObject } from 'react'
import { useClientContextCapture } from '../../composer/clientContextCapture.ts'
import type { ComposerButtonProps } from '../../composer/controls/ComposerButton.tsx'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import { isThreadAtWork, type Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { devicePlatform } from '../../runtime/bridge.ts'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { useChatFindStore } from '../../shell/find/useChatFindStore.ts'
import { emptyDraft } from '../../state/drafts/draftContent.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadWorkingInBackground } from '../../state/selectors/subAgents.ts'
import { useIsThreadLocked } from '../../threads/actions/threadLocks.ts'
import type { SubmitInput, TerminalHandle } from '../pane/paneProps.ts'
import { useIsCreatingWorktree } from '../pane/useIsCreatingWorktree.ts'
import { answerByNumber } from '../requests/answerByNumber.ts'
import { denialByMessage, isAskedByHelper } from '../requests/requestReaders.ts'
import { useIsSubmitting } from './sendFromComposer.ts'
import { resumeInterruptedTurn } from './resumeInterruptedTurn.ts'
import { sendWithoutDraft } from './sendWithoutDraft.ts'
import { type FollowUpBehavior, submitComposerInput } from './submitComposerInput.ts'
import type { ThreadDraft } from './useThreadDraft.ts'
import { useThreadInterrupt } from './useThreadInterrupt.ts'

/** Time for the program in a terminal to notice that it has the focus. */
const TERMINAL_FOCUS_MS = 80

/**
 * What the hook needs from the pane around it. `terminalPaneRef` matters only to threads shown in
 * a terminal, and `onSubmitInput`, if given, also replaces the default way of sending when an
 * interrupted turn is resumed.
 */
type Options = {
  thread: Thread
  agentStatus: AgentStatus | undefined
  commands: readonly SlashCommandEntry[]
  draft: ThreadDraft
  terminalPaneRef?: RefObject<TerminalHandle | null>
  onSubmitInput?: SubmitInput | undefined
  onCleared: () => void
  /**
   * Called after the user has stopped the agent, to focus the composer. New instructions usually follow right
   * away.
   */
  onStopped: () => void
  onSubmitSuccess: () => void
}

/**
 * What Enter and the composer's button do in the thread's current state, with the placeholder
 * that explains it.
 */
export function useThreadSubmit({
  thread,
  agentStatus,
  commands,
  draft,
  terminalPaneRef,
  onSubmitInput,
  onCleared,
  onStopped,
  onSubmitSuccess,
}: Options) {
  const { id, status } = thread
  const isChat = thread.presentationMode === 'gui'
  const behavior = useHostSetting(thread.remoteServerId, 'followUpBehavior')
  const captureClientContext = useClientContextCapture()
  const isSubmitting = useIsSubmitting(id)
  // Later requests of the thread wait their turn: the placeholder and the choice of the send path
  // look at the first one.
  const request = useAppStore((state) => state.runtimeRequestsByThread[id]?.[0])
  const isWaitingForBackground = useThreadWorkingInBackground(id)
  const { isInterrupting, handleInterrupt } = useThreadInterrupt(thread)
  const isCompact = useCompactLayout()
  const isTouched = useCoarseInput()
  // Keys are named only where a keyboard is likely, so a narrow layout or a touch device gets
  // shorter texts without them.
  const namesKeys = !isCompact && !isTouched
  const blockedReason = useBlockedReason(thread)
  const isUnderWay = isChat && isThreadAtWork(thread)
  // Narrower than `isUnderWay`. A chat thread that is at work but still launching, or that just
  // waits for background work, can be stopped, yet its placeholder invites a new task as if it
  // were idle.
  const isBusy = isUnderWay && status !== 'launching' && !isWaitingForBackground
  // A terminal's composer still contains the message that is being sent. Don't let the user send it again.
  const canSubmit = !blockedReason && (isChat || !isSubmitting)

  function submit(followUpBehavior: FollowUpBehavior) {
    // In a terminal, the program itself shows the question, so it must have the focus before the
    // input arrives. `prepareInput` takes care of that in these two states.
    const asksInTerminal = !isChat && (status === 'needs_reply' || status === 'needs_approval')
    // An open request in a chat takes the pending path even if the thread isn't busy, but only for
    // 'queue'. With 'steer', that path is used only while the thread is busy.
    void submitComposerInput(draft.read(), {
      thread,
      agentStatus,
      availableCommands: commands,
      canSubmit,
      blockedReason,
      usesPendingSteerPath: isBusy || (isChat && request !== undefined && followUpBehavior === 'queue'),
      followUpBehavior,
      onSubmitInput,
      onSubmitSuccess,
      captureClientContext,
      prepareInput: asksInTerminal ? () => focusTerminal(terminalPaneRef?.current) : undefined,
      clearComposer() {
        draft.clearView()
        // Close the find bar, which would cover the end of the new message.
        const find = useChatFindStore.getState()
        // The find bar's store is shared between threads, so a search that is open in another
        // thread must stay open.
        if (find.activeThreadId === id) find.close()
        onCleared()
      },
    })
  }

  /**
   * Handles Enter. If the user typed only the number of an answer to the agent's request, gives that answer
   * instead of sending a message.
   */
  function send(): void {
    // A terminal thread always sends its text. In a chat, 'given' means that the number was
    // accepted as an answer, so the draft is emptied here because `submit` doesn't run. With any
    // result other than 'given' or 'message', nothing is sent and the text stays in the composer.
    const meaning = isChat ? answerByNumber(id, draft.read()) : 'message'
    if (meaning === 'given') draft.replace(emptyDraft)
    if (meaning === 'message') submit(behavior)
  }

  function stop(): void {
    // The request to stop runs in the background, so the composer gets the focus without waiting
    // for its result.
    handleInterrupt()
    onStopped()
  }

  // The order of the checks is the priority: a block hides everything else, then comes the idle
  // text, then an open request, and last the hint about steering or queueing. A request asked by a
  // helper is skipped, so the user sees the usual hint for a busy thread.
  function placeholder(): string {
    if (blockedReason) return blockedReason
    if (!isBusy) return t('Ask the agent to do something')
    if (request && !isAskedByHelper(request)) {
      // A message can only decline a permission or a plan. The user must answer questions above the composer.
      if (!denialByMessage(request)) return namesKeys ? t('Press ↑ to answer first') : t('Answer above first')
      return namesKeys
        ? t('Press ↑ to answer, or write what to do instead')
        : t('Answer above, or write instead')
    }
    if (!namesKeys) return behavior === 'steer' ? t('Steer the agent') : t('Queue a message')
    const chord = devicePlatform() === 'darwin' ? '⌘↵' : t('Ctrl+Enter')
    return behavior === 'steer'
      ? t('Steer the agent, or queue a message with {chord}', { chord })
      : t('Queue a message, or steer the agent with {chord}', { chord })
  }

  // Resuming is offered for a chat that has stopped with an interrupted turn or an error. The
  // button below also requires an empty draft, so that resuming doesn't compete with a message the
  // user has begun to write.
  const wasCutOff = isChat && !isUnderWay && (thread.interruptedTurn !== undefined || status === 'error')
  const resume = () =>
    resumeInterruptedTurn(
      id,
      onSubmitInput ?? ((prompt, segments, itemId) => sendWithoutDraft(id, prompt, { segments, itemId })),
    )
  // For a chat, a message being sent shows no pending state and doesn't disable the button. A
  // blocked thread loses its stop action too, even while the agent works.
  const button: ComposerButtonProps = {
    submitLabel: t('Send'),
    submitDisabled: !canSubmit || !draft.hasContent,
    submitDisabledReason: blockedReason,
    submitPending: isSubmitting && !isChat,
    stopPending: isInterrupting,
    onSubmit: send,
    onStop: isUnderWay && !blockedReason ? stop : undefined,
    resume:
      wasCutOff && canSubmit && !draft.hasContent && !isSubmitting
        ? { label: t('Resume'), onPress: resume }
        : undefined,
  }
  return {
    button,
    isSubmitting,
    isBlocked: blockedReason !== undefined,
    placeholder: placeholder(),
    // Sends with the opposite of the host's setting: if that is 'steer', this queues. It skips
    // `answerByNumber`, so a lone "2" goes out as a message.
    submitOtherwise: () => submit(behavior === 'steer' ? 'queue' : 'steer'),
  }
}

/**
 * Returns the first reason that applies, or undefined if input is allowed. Missing rights win over
 * a lock, and a lock wins over a worktree that is being created.
 */
function useBlockedReason({ id: threadId, remoteServerId }: Thread): string | undefined {
  const isLocked = useIsThreadLocked(threadId)
  const isCreatingWorktree = useIsCreatingWorktree(threadId)
  const readOnlyReason = useReadOnlyReason(remoteServerId)
  if (readOnlyReason) return readOnlyReason
  if (isLocked) return t('The thread is being moved or copied.')
  return isCreatingWorktree ? t('Creating the worktree') : undefined
}

/**
 * The promise resolves after the delay even if there is no terminal, so a missing pane can't hold
 * up the message.
 */
function focusTerminal(terminal: TerminalHandle | null | undefined): Promise<void> {
  terminal?.focus()
  return new Promise((resolve) => setTimeout(resolve, TERMINAL_FOCUS_MS))
}
