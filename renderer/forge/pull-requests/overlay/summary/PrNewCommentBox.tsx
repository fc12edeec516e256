import { Send } from 'lucide-react'
import { type KeyboardEvent, useEffect, useEffectEvent, useState } from 'react'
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
import { usePrScopeCurrent } from './usePrScopeCurrent.ts'
import { isSubmitChord } from '../../../../frame/util/isComposing.ts'

/** Says something about the pull request as a whole. */
export function PrNewCommentBox() {
  const isCompact = useCompactLayout()
  const { cacheKey, draftKey, source, location, prNumber, readOnly, contentReady, cached, reload } =
    usePrScope()
  const isCurrent = usePrScopeCurrent()
  const [draft, setDraft] = useKeptDraft(`${draftKey}:comment`)
  const [isPosting, setPosting] = useState(false)
  const [sent, setSent] = useKeptSent(`${draftKey}:sent-comment`)
  /** A comment whose answer got lost, maybe with the page: sending it again may say it twice. */
  const lost = isPosting ? undefined : sent

  const isDisabled = readOnly || isPosting || lost !== undefined
  const body = draft.trim()
  const idsNow = () => commentsOf(cacheKey).map(({ id }) => id)

  const lookForLost = useEffectEvent(() => {
    if (!lost) return
    setSent(undefined)
    const arrived = commentsOf(cacheKey).some(
      (comment) => !lost.known.includes(comment.id) && comment.body.trim() === lost.body,
    )
    if (!arrived) return
    if (body === lost.body) setDraft('')
    toast.success(t('Comment posted'))
  })
  useEffect(() => {
    if (!contentReady || cached) return undefined
    const timer = setTimeout(lookForLost)
    return () => clearTimeout(timer)
  }, [contentReady, cached])

  async function post(): Promise<void> {
    if (isDisabled || !body || !isCurrent()) return
    setPosting(true)
    setSent({ body, known: idsNow() })
    try {
      const comment = await pullRequestApi(source).comment({ projectLocation: location, prNumber, body })
      setDraft('')
      setSent(undefined)
      if (!isCurrent()) return
      useGitStatusStore.getState().appendPrComment(cacheKey, comment)
      toast.success(t('Comment posted'))
      reload()
    } catch (error) {
      // Who has gone on to another pull request is told when they come back.
      const isLost = isTransientHostError(error)
      if (!isLost) setSent(undefined)
      if (isLost && isCurrent()) {
        toast.warning(
          t('The answer got lost. The conversation is read again to see whether your comment arrived.'),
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

const commentsOf = (cacheKey: string) => useGitStatusStore.getState().prDetails[cacheKey]?.comments ?? []
