/*
 * Shows the viewer's reaction changes at once by writing them into the shared git status store,
 * then sends them to the forge. A toggle records an intent, changes the stored list and calls the
 * API; a failure drops the intent and restores the earlier state. Whenever the details change, the
 * remaining intents are applied again, so data loaded before the change can't hide it. The helpers
 * at the end read and replace the reactions of one subject.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PrComment, PrDetails, PrReaction } from '../../../../contracts/records/git/pullRequest.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { forgePullRequestApi } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import { hasReacted, toggleReaction } from './toggleReaction.ts'

export type PrReactionsProps = {
  reactions: readonly PrReaction[] | undefined
  /** The reactions that the forge supports, in its order. */
  supported: readonly string[] | undefined
  disabled: boolean
  pending: ReadonlySet<string>
  onToggle: (content: string, add: boolean) => void
}

type Intent = { add: boolean; isSettled: boolean }

/**
 * The reactions to a comment, or to the pull request itself. The viewer's changes show immediately, and stay
 * visible if older data is loaded before the forge has them.
 */
export function usePrReactions(
  subjectId: string | undefined,
  reactions: readonly PrReaction[] | undefined,
): PrReactionsProps {
  const { cacheKey, prNumber, location, scoped, readOnly, loading } = usePrScope()
  const details = usePrDetails(cacheKey)
  const [pending, setPending] = useState<ReadonlySet<string>>(new Set())
  /** The viewer's own changes to the reactions. Kept until a reload is certain to include them. */
  const intents = useRef(new Map<string, Intent>())
  // A ref, because `toggle` resumes after an `await` and must know whether a load is running then,
  // not at the render that created it.
  const isLoading = useRef(loading)

  const read = () => reactionsOf(useGitStatusStore.getState().prDetails[cacheKey], subjectId)
  function write(next: readonly PrReaction[]): void {
    const { prDetails, setPrDetails } = useGitStatusStore.getState()
    const held = prDetails[cacheKey]
    // A write creates a new details object, which can run the effect that reapplies the intents.
    // Skipping an unchanged list keeps that effect from triggering itself.
    if (held && next !== read()) setPrDetails(cacheKey, withReactions(held, subjectId, [...next]))
  }
  const keepIntents = useEffectEvent(() => {
    for (const [content, { add }] of intents.current) write(toggleReaction(read(), content, add))
  })
  // Must stay above the next effect. If new details arrive in the same render as the end of a
  // load, the intents are applied to them before the settled ones are dropped.
  useEffect(() => keepIntents(), [details])
  useEffect(() => {
    isLoading.current = loading
    if (!loading) forgetSettled(intents.current)
  }, [loading])

  async function toggle(content: string, add: boolean): Promise<void> {
    if (readOnly || !scoped?.capabilities.reactions?.includes(content) || pending.has(content)) return
    // Read before the write below, so that a failure can restore it.
    const had = hasReacted(read(), content)
    setPending((last) => new Set([...last, content]))
    intents.current.set(content, { add, isSettled: false })
    write(toggleReaction(read(), content, add))
    try {
      const subject = subjectId === undefined ? {} : { subjectId }
      const on = { projectLocation: location, prNumber }
      await forgePullRequestApi(scoped).react({ ...on, ...subject, content, reacted: add })
      intents.current.set(content, { add, isSettled: true })
      // During a load the intent stays, because the response may be older than the change.
      if (!isLoading.current) forgetSettled(intents.current)
    } catch (error) {
      // Delete the intent before writing, or the effect would apply the failed change again.
      intents.current.delete(content)
      write(toggleReaction(read(), content, had))
      showFailure(error)
    } finally {
      setPending((last) => new Set([...last].filter((one) => one !== content)))
    }
  }

  return {
    reactions,
    supported: scoped?.capabilities.reactions,
    disabled: readOnly,
    pending,
    onToggle: (content, add) => void toggle(content, add),
  }
}

function forgetSettled(intents: Map<string, Intent>): void {
  for (const [content, { isSettled }] of intents) if (isSettled) intents.delete(content)
}

function reactionsOf(details: PrDetails | undefined, subjectId: string | undefined) {
  if (subjectId === undefined) return details?.reactions
  // Comments in review threads have reactions too. An id that matches none gives undefined.
  const inThreads = details?.reviewThreads?.flatMap(({ comments }) => comments) ?? []
  return [...(details?.comments ?? []), ...inThreads].find(({ id }) => id === subjectId)?.reactions
}

function withReactions(
  details: PrDetails,
  subjectId: string | undefined,
  reactions: PrReaction[],
): PrDetails {
  if (subjectId === undefined) return { ...details, reactions }
  const change = (comments: PrComment[]) =>
    comments.map((comment) => (comment.id === subjectId ? { ...comment, reactions } : comment))
  return {
    ...details,
    comments: change(details.comments),
    ...(details.reviewThreads && {
      reviewThreads: details.reviewThreads.map((thread) => ({
        ...thread,
        comments: change(thread.comments),
      })),
    }),
  }
}
