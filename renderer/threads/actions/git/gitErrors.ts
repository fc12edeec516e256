import { isPullBlockedByLocalChanges, translateErrorMessage } from '../../../frame/text/describeError.ts'
import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { t } from '../../../frame/text/t.ts'
import { captureRendererException } from '../../../frame/telemetry/crashReporting.ts'
import { toast } from '../../../frame/toast/toast.ts'

/** Tells why git did not do something. Where only local changes stand in the way, the user may set them aside. */
export function showGitError(
  error: unknown,
  { capture = false, onStashAndPull }: { capture?: boolean; onStashAndPull?: () => Promise<unknown> } = {},
): void {
  if (capture) captureRendererException(error, { featureArea: 'git' })
  const text = translateErrorMessage(error)
  if (!onStashAndPull || !isPullBlockedByLocalChanges(error)) {
    toast.danger(text)
    return
  }
  toast.danger(text, {
    timeout: 0,
    actionProps: {
      children: t('Stash and pull'),
      variant: 'secondary',
      onPress: () => {
        onStashAndPull().catch((failure: unknown) => showGitError(failure, { capture }))
      },
    },
  })
}

/** For the answer to a merge that changed nothing. */
export function showMergeFailure({
  error,
  conflictFiles = [],
}: {
  error?: string | undefined
  conflictFiles?: readonly string[] | undefined
}): void {
  const description =
    conflictFiles.length > 0 && t('Conflicts:\n{files}', { files: conflictFiles.join('\n') })
  toast.danger(error ? translateKnownMessage(error) : t('git.merge.failed'), { description })
}
