import type { GitRemoteInfo } from '../../contracts/records/git/gitStatus.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast, type ToastAction } from '../../frame/toast/toast.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { getTargetStatus, type ReviewTarget } from '../reviewTarget.ts'

export type WrittenCommit = {
  subject: string
  /** The commit's id. Older hosts don't send it. */
  sha?: string | undefined
}

/**
 * Shows the commit message that an agent wrote. The commit is in the user's name, but the user may never have
 * read the message.
 */
export function notifyCommitted(
  review: ReviewTarget,
  { subject, sha }: WrittenCommit,
  { isPushed }: { isPushed: boolean },
): void {
  const remote = isPushed && getTargetStatus(review)?.remoteInfo
  const sentence = isPushed ? t('Pushed “{subject}”', { subject }) : t('Committed “{subject}”', { subject })
  toast.success(sentence, {
    timeout: 10_000,
    ...(sha && { actionProps: { variant: 'secondary', ...wayTo(sha, remote || undefined) } }),
  })
}

function wayTo(sha: string, remote: GitRemoteInfo | undefined): ToastAction {
  if (!remote) {
    const copy = () => void copyText(sha).then(() => toast.success(t('Copied')), showFailure)
    return { children: t('Copy commit ID'), onPress: copy }
  }
  const page = `${remote.url}/${remote.platform === 'bitbucket' ? 'commits' : 'commit'}/${sha}`
  return { children: t('Open commit'), onPress: () => openExternalWithToast(page) }
}
