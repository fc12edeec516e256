import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { pathsOf, type ReviewTarget } from '../reviewTarget.ts'
import { addCommentToPrompt } from './addCommentToPrompt.ts'
import { keepTypedComment, listCommentsIn, readTypedComment } from './useTypedCommentStore.ts'

/** The toast of each comment that is offered. */
const offers = new Map<string, string>()

/** An agent may commit a file while the user writes about it. Its diff goes then, and nothing else shows the comment. */
export function offerLostComments(
  { storeKey, project, worktreePath }: Pick<ReviewTarget, 'storeKey' | 'project' | 'worktreePath'>,
  { staged, unstaged, conflictFiles = [] }: Pick<GitStatusEntry, 'staged' | 'unstaged' | 'conflictFiles'>,
): void {
  const changed = pathsOf([...staged, ...unstaged, ...conflictFiles])
  if (!changed) return
  for (const line of listCommentsIn(storeKey)) {
    const key = JSON.stringify([storeKey, line])
    const offer = offers.get(key)
    if (changed.includes(line.path)) {
      // It stands in its diff again.
      offers.delete(key)
      if (offer) toast.close(offer)
    } else if (!offer) {
      const body = readTypedComment(storeKey, line)!.trim()
      const shown = toast.info(t('The file you were commenting on has no more changes.'), {
        description: line.path,
        timeout: 0,
        actionProps: {
          children: t('Add to prompt'),
          onPress: () => addCommentToPrompt({ ...line, body }, project.id, worktreePath),
        },
        onClose() {
          if (offers.delete(key)) keepTypedComment(storeKey, line, '')
        },
      })
      offers.set(key, shown)
    }
  }
}
