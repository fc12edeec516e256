import { Send } from 'lucide-react'
import { type KeyboardEvent, useEffect, useEffectEvent, useState } from 'react'
import type { PrComment } from '../../../../contracts/records/git/pullRequest.ts'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { isTransientHostError } from '../../../../runtime/client/errors.ts'
import { useCompactLayout } from '../../../../runtime/values/viewport.ts'
import { pullRequestApi } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { CommentComposerField } from '../../parts/CommentComposerField.tsx'
import { useKeptDraft, useKeptSent } from '../../scope/useKeptDraft.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import { usePrScopeCurrent } from './usePrScopeCurrent.ts'
import { isSubmitChord } from '../../../../frame/util/isComposing.ts'

/** The field for a comment on the whole pull request. */
export function PrNewCommentBox() {
  const isCompact = useCompactLayout()
  const { cacheKey, draftKey, source, location, prNumber, readOnly, contentReady, cached, reload } =
    usePrScope()
  const isCurrent = usePrScopeCurrent()
  const [draft, setDraft] = useKeptDraft(`${draftKey}:comment`)
  const [isPosting, setPosting] = useState(false)
  /**
   * A comment that was sent, perhaps before a reload, but whose answer was lost. Sending it again might post
   * it twice.
   */
  const [sent, setSent] = useKeptSent(`${draftKey}:sent-comment`)
  const [isLookedFor, setLookedFor] = useState(false)
  const comments = usePrDetails(cacheKey)?.comments

  const isDisabled = readOnly || isPosting || (sent !== undefined && !isLookedFor)
  const body = draft.trim()

  /**
   * Returns whether the comment in `sent` is among the pull request's current comments. If so, clears `sent`.
   */
  function settleSent(now: readonly PrComment[] = []): boolean {
    const login = source?.account?.login
    const hasArrived = now.some(
      ({ id, author, body: said }) =>
        !sent?.known.includes(id) &&
        said.trim() === sent?.body &&
        (login === undefined || author.login === login),
    )
    if (!hasArrived) return false
    setSent(undefined)
    if (body === sent?.body) setDraft('')
    toast.success(t('Comment posted'))
    return true
  }
  const lookForSent = useEffectEvent(() => {
    if (!sent || isPosting) return
    settleSent(comments)
    setLookedFor(true)
  })
  useEffect(() => {
    if (!contentReady || cached) return undefined
    const timer = setTimeout(lookForSent)
    return () => clearTimeout(timer)
  }, [contentReady, cached, comments])

  async function post(): Promise<void> {
    if (isDisabled || !body || !isCurrent()) return
    const api = pullRequestApi(source)
    const on = { projectLocation: location, prNumber }
    setPosting(true)
    let hasBegun = false
    try {
      // Look for the comment again, because the host may still have been posting it when the conversation was
      // last read.
      if (sent?.body === body && settleSent((await api.details(on)).details.comments)) return reload()
      hasBegun = true
      setSent({ body, known: (comments ?? []).map(({ id }) => id) })
      setLookedFor(false)
      const comment = await api.comment({ ...on, body })
      setDraft('')
      setSent(undefined)
      if (!isCurrent()) return
      useGitStatusStore.getState().appendPrComment(cacheKey, comment)
      toast.success(t('Comment posted'))
      reload()
    } catch (error) {
      // The comment may have been posted. Keep `sent`, so that this is checked after the next load.
      const isLost = isTransientHostError(error)
      // If posting the comment has failed, forget it. But if only the check for an earlier comment has
      // failed, keep `sent`, because that comment may have been posted.
      if (!isLost && hasBegun) setSent(undefined)
      if (isLost && isCurrent()) {
        toast.warning(
          t('The connection was lost. The conversation will reload to show whether your comment was posted.'),
        )
        reload()
      } else showFailure(error)
    } finally {
      setPosting(false)
    }
  }
  function handleKeyDown(event: KeyboardEvent): void {
    if (!isSubmitChord(event)) return
    event.preventDefault()
    void post()
  }

  return (
    <CommentComposerField
      ariaLabel={t('New comment')}
      placeholder={t('Write a comment')}
      value={draft}
      onChange={setDraft}
      disabled={isDisabled}
      large={isCompact}
      maxRows={6}
      {...(!isCompact && { onKeyDown: handleKeyDown })}
      trailing={
        <IconButton
          size="sm"
          variant="primary"
          label={t('Send comment')}
          className="rounded-full"
          isPending={isPosting}
          isDisabled={isDisabled || !body}
          onPress={() => void post()}
        >
          <Send />
        </IconButton>
      }
    />
  )
}
