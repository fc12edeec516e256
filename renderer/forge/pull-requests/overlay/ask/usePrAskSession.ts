/*
 * Holds the questions a user asks an agent about a pull request, with one conversation per pull
 * request, keyed by the scope's `cacheKey`. The first question is wrapped in a prompt with the
 * pull request's data and starts a thread; once that has worked, further questions go to the same
 * thread as plain messages. `send` and `retry` both pass through `once`, which lets one request
 * per conversation run at a time. Results are written through `change` to a ref and to React state
 * together, so async code reads current values while the view renders from state.
 */
import { useEffect, useRef, useState } from 'react'
import { useHostAgentStatuses } from '../../../../agents/statuses/hostAgentStatuses.ts'
import { useSharedSettingsStore } from '../../../../contracts/settings/sharedSettingsStore.ts'
import { translateErrorMessage } from '../../../../frame/text/describeError.ts'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { useIsProjectUnreachable } from '../../../../projects/machines/useProjectMachines.ts'
import { useHostSetting } from '../../../../remote/settings/hostSettings.ts'
import { uncoverPanes } from '../../../../shell/layout/dismissSidePanel.ts'
import { folderStatus } from '../../../../state/git/folderStatus.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { getThread, useProject, useThread } from '../../../../state/selectors/records.ts'
import { sendPromptToThread } from '../../../../threads/actions/input/sendPromptToThread.ts'
import { navigateToThread } from '../../../../threads/actions/navigation/navigateToThread.ts'
import { retainThreadHistory } from '../../../../threads/history/retainThreadHistory.ts'
import { useStableCallback } from '../../../../timeline/list/useStableCallback.ts'
import { quoteForAgent } from '../../../../contracts/helpers/quoteForAgent.ts'
import { useKeptDraft } from '../../scope/useKeptDraft.ts'
import type { PrOverlayScope } from '../../scope/usePrOverlayScope.ts'
import { askedQuestion } from './askedQuestion.ts'
import type { PrAskSession } from './askSession.ts'
import { buildPrAskPrompt, MAX_MATERIAL, type PrAskPromptInput } from './buildPrAskPrompt.ts'
import { choosePrAskAgent } from './choosePrAskAgent.ts'
import { launchPrAskThread, PrAskLaunchError } from './launchPrAskThread.ts'

/** The conversation about one pull request. Kept as long as the overlay is open. */
type Conversation = {
  /**
   * Set as soon as the launch reserves an id, which is before the thread exists and before anyone
   * knows whether the launch works. An id here therefore doesn't prove that there is a thread;
   * `isLaunched` tells whether the launch succeeded.
   */
  threadId?: string | undefined
  /** Whether the agent has received the first question. Later ones are sent as normal messages. */
  isLaunched?: boolean
  isStarting?: boolean
  /**
   * `prompt` is the complete text that was sent, not just the question, so that a retry repeats
   * exactly the same request even if the pull request's data has changed since.
   */
  failure?: { message: string; uncertain: boolean; prompt: string } | undefined
}

/**
 * Counts the whole title, including the translated "About pull request" part in front of the pull
 * request's own title.
 */
const MAX_TITLE = 80
const NOTHING: Conversation = {}

/**
 * Keeps the conversations of several pull requests side by side, so an answer that arrives after
 * the user has moved to another pull request is still stored under the one it belongs to: each
 * async function keeps the `key` of the render it was called from.
 */
export function usePrAskSession(scope: PrOverlayScope | undefined): PrAskSession {
  // Without a scope the key is empty, but `available` is false then, so nothing can be sent under
  // it.
  const key = scope?.cacheKey ?? ''
  const [conversations, setConversations] = useState<ReadonlyMap<string, Conversation>>(new Map())
  const [openKey, setOpenKey] = useState<string>()
  // A ref, because a second click can come before React has rendered `isStarting`.
  const inFlight = useRef(new Set<string>())
  const latest = useRef(conversations)
  // Merges `part` into one conversation and leaves its other fields alone: `{ threadId: 'a' }`
  // changed by `{ isStarting: true }` has both afterwards. The ref is updated first, so that a
  // second call before the next render builds on this one instead of overwriting it.
  const change = (of: string, part: Partial<Conversation>) => {
    latest.current = new Map([...latest.current, [of, { ...latest.current.get(of), ...part }]])
    setConversations(latest.current)
  }
  const own = conversations.get(key) ?? NOTHING
  const [draft, setDraft] = useKeptDraft(`${scope?.draftKey ?? ''}:ask`)

  const project = useProject(scope?.projectId)
  const isUnreachable = useIsProjectUnreachable(project)
  const agents = useHostAgentStatuses(project?.remoteServerId, project?.location)
  const disabledAgents = useHostSetting(project?.remoteServerId, 'disabledAgents')
  const providerConfigs = useSharedSettingsStore((all) => all.providerConfigs)
  const providerModelPreferences = useSharedSettingsStore((all) => all.providerModelPreferences)
  const agent =
    project &&
    choosePrAskAgent({
      agents,
      disabledAgents,
      providerConfigs,
      providerModelPreferences,
      location: project.location,
      ...(project.lastDraftConfig && { lastDraftConfig: project.lastDraftConfig }),
    })
  const thread = useThread(own.threadId)
  const available = scope !== undefined && agent !== undefined && !isUnreachable

  // There is no history to show until the host has created the thread.
  const threadId = own.isLaunched ? thread?.id : undefined
  // The effect's cleanup releases the history, both when the overlay goes away and when another
  // conversation's thread takes over.
  useEffect(() => {
    if (threadId === undefined) return undefined
    return retainThreadHistory(threadId).release
  }, [threadId])

  // Sends a complete prompt as the first message and resolves to whether that worked. It doesn't
  // reject when the launch fails; the error is kept as `failure`, which `retry` needs.
  async function launch(prompt: string): Promise<boolean> {
    if (!project || !agent || !scope) return false
    change(key, { isStarting: true, failure: undefined })
    const title = useGitStatusStore.getState().prDetails[key]?.title
    const name = t('About pull request #{number}', { number: String(scope.prNumber) })
    try {
      await launchPrAskThread({
        project,
        agent,
        prompt,
        title: (title ? `${name}: ${title}` : name).slice(0, MAX_TITLE),
        worktreePath: scope.worktreePath,
        threadId: latest.current.get(key)?.threadId,
        // Remembered before the launch can fail, so that the next attempt finds the id through
        // `latest` and continues with the same thread.
        reserve: (id) => change(key, { threadId: id }),
      })
      change(key, { isLaunched: true, isStarting: false })
      return true
    } catch (error) {
      const uncertain = error instanceof PrAskLaunchError && error.uncertain
      const message = error instanceof PrAskLaunchError ? error.message : translateErrorMessage(error)
      change(key, { isStarting: false, failure: { message, uncertain, prompt } })
      return false
    }
  }

  // Sends a later question to the running conversation. The pull request's data isn't repeated,
  // since the agent got it with the first prompt; only material that belongs to this question is
  // attached as a quote.
  async function followUp(id: string, question: string, material: string | undefined): Promise<boolean> {
    const status = getThread(id)?.status
    if (status === 'working' || status === 'launching') {
      toast.warning(t('The agent is still answering. Wait until it is done, then ask again.'))
      return false
    }
    const text = material
      ? `${question}\n\n${quoteForAgent('Review material', material, MAX_MATERIAL)}`
      : question
    change(key, { isStarting: true })
    try {
      const outcome = await sendPromptToThread(id, text)
      if (outcome.kind === 'refused') showFailure(outcome.error)
      // Return false only if the host refused the question. After any other error, the agent may have
      // received it, so it must not be sent again.
      return outcome.kind !== 'refused'
    } finally {
      change(key, { isStarting: false })
    }
  }

  // Runs `work` unless this conversation already has a request under way, in which case the result
  // is false. The key is removed however the work ends, so a failure doesn't block the next
  // attempt.
  async function once(work: () => Promise<boolean>): Promise<boolean> {
    if (inFlight.current.has(key)) return false
    inFlight.current.add(key)
    return work().finally(() => inFlight.current.delete(key))
  }

  // Resolves to false if nothing was sent or the request failed. The conversation is opened before
  // the request starts, so the user sees its progress and a possible error.
  const send = useStableCallback(async (question: string, material?: string): Promise<boolean> => {
    const asked = question.trim()
    if (!available || !asked) return false
    setOpenKey(key)
    return once(() => {
      // Read from `latest` rather than from `own`, which is only as new as the last render.
      const { threadId: id, isLaunched } = latest.current.get(key) ?? NOTHING
      // The thread is gone, for example because it was deleted. Forgetting its id makes the code
      // continue to `launch` below, which then creates a new thread with the full prompt.
      if (id !== undefined && !getThread(id)) change(key, { threadId: undefined, isLaunched: false })
      else if (id !== undefined && isLaunched) return followUp(id, asked, material)
      return launch(buildPrAskPrompt({ ...promptInput(scope), question: asked, context: material }))
    })
  })

  function openAsThread(id: string): void {
    scope?.onClose()
    uncoverPanes()
    navigateToThread(id, { focusComposer: true })
  }

  const { failure } = own
  /**
   * Clears the text field after a failed question was sent again successfully. Otherwise, the question would
   * still be there in the next conversation.
   */
  const forgetAsked = useStableCallback((prompt: string) => {
    // Compares the draft with the question inside the prompt, so that text the user has written
    // since then is kept.
    if (draft.trim() === askedQuestion(prompt)) setDraft('')
  })
  return {
    available,
    open: openKey === key && scope !== undefined,
    // One key is kept for all conversations, so opening one closes the other, and moving to
    // another pull request hides the conversation without forgetting it.
    setOpen: (isOpen) => setOpenKey(isOpen ? key : undefined),
    send,
    threadId,
    starting: own.isStarting ?? false,
    busy: thread?.status === 'working' || thread?.status === 'launching',
    draft,
    setDraft,
    error: failure,
    // Calls `launch` directly, because a `failure` is only set when the first question failed, and
    // its prompt is already built.
    retry() {
      if (!available || !failure) return
      void once(() => launch(failure.prompt)).then((isSent) => isSent && forgetAsked(failure.prompt))
    },
    // The thread can also be opened after a failure: it contains the question, and the user can select
    // another agent there.
    openAsThread: thread && !own.isStarting ? () => openAsThread(thread.id) : undefined,
  }
}

/**
 * Reads the store at the time of sending, so the prompt has the data as it is then. Where both
 * exist, the details win over the summary.
 */
function promptInput(scope: PrOverlayScope): Omit<PrAskPromptInput, 'question'> {
  const { cacheKey, prKey, prNumber, headSha, source } = scope
  const { prData, prDetails, prFiles } = useGitStatusStore.getState()
  const [summary, details] = [prData[prKey], prDetails[cacheKey]]
  return {
    repository: source?.repository,
    url: summary?.url,
    prNumber,
    headSha,
    baseBranch: details?.baseBranch ?? summary?.baseBranch,
    title: details?.title ?? summary?.title,
    description: details?.body,
    files: prFiles[cacheKey],
    checkout: checkoutOf(scope, details?.headBranch),
  }
}

/** Whether the agent's folder has the changes of the pull request. */
function checkoutOf(
  { projectId, worktreePath, headSha }: PrOverlayScope,
  headBranch: string | undefined,
): PrAskPromptInput['checkout'] {
  const status = folderStatus(useGitStatusStore.getState(), projectId, worktreePath)
  // The check that `headSha` is set keeps two unknown commits from counting as equal.
  if (headSha && status?.headSha === headSha) return 'head'
  // Here the folder isn't known to be at the pull request's head. A worktree or a branch with the
  // same name may still have older or additional commits, hence "unverified"; without either, the
  // agent isn't told of a checkout.
  return worktreePath !== undefined || (status && status.branch === headBranch) ? 'unverified' : undefined
}
