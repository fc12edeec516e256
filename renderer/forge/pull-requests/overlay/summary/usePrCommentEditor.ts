/*
 * Settles who may edit a comment, and carries out the edit. Permission is checked when a save
 * function is requested, whereas the state of the scope is checked again when it is called, since
 * it may have changed while the viewer was typing.
 */
import type { PrComment } from '../../../../contracts/records/git/pullRequest.ts'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { pullRequestApi } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrScopeCurrent } from './usePrScopeCurrent.ts'

type Save = (body: string, expectedBody: string) => Promise<boolean>

/**
 * Returns the function that saves an edited comment, or undefined if the viewer may not edit it. Pass
 * `threadId` for a comment in a review thread.
 */
export function usePrCommentEditor(): (comment: PrComment, threadId?: string) => Save | undefined {
  const { scoped, location, prNumber, readOnly, loading, reload } = usePrScope()
  const isCurrent = usePrScopeCurrent()
  return ({ id: commentId, author }, threadId) => {
    const kind = threadId === undefined ? 'conversation' : 'inline'
    // Without a scope, the right side is undefined and nothing counts as the viewer's own.
    const isOwn = author.login.toLowerCase() === scoped?.account.login.toLowerCase()
    // If `commentEditing` only contains 'conversation', comments in review threads can't be
    // edited, not even one's own.
    if (!scoped || !isOwn || !scoped.capabilities.commentEditing?.includes(kind)) return undefined
    return async (body, expectedBody) => {
      if (readOnly || loading || !isCurrent()) return false
      const edit = { projectLocation: location, prNumber, commentId, body, expectedBody }
      try {
        await pullRequestApi(scoped).editComment({ ...edit, ...(threadId !== undefined && { threadId }) })
      } catch (error) {
        if (isCurrent()) showFailure(error)
        return false
      }
      // The scope may have changed during the request, in which case there is no message and no
      // reload.
      if (!isCurrent()) return false
      toast.success(t('Comment updated'))
      reload()
      return true
    }
  }
}
