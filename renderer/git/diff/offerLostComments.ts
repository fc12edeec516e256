import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { pathsOf, type ReviewTarget } from '../reviewTarget.ts'
import { addCommentToPrompt } from './addCommentToPrompt.ts'
import { keepTypedComment, listCommentsIn, readTypedComment } from './useTypedCommentStore.ts'

/** The keys of the toasts that currently offer a comment, keyed by comment. */
const offers = new Map<string, string>()

/**
 * Offers to add an unfinished comment to the prompt when its file no longer has a diff in which to show the
 * comment, for example because an agent committed the file while the user was writing.
 */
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
      // The file has changes again, so its diff can show the comment, and the offer isn't needed any more.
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
