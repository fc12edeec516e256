import { isPullBlockedByLocalChanges } from '../../../frame/text/describeError.ts'
import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { t } from '../../../frame/text/t.ts'
import { captureRendererException } from '../../../frame/telemetry/crashReporting.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'

/** Tells why git did not do something. Where only local changes stand in the way, the user may set them aside. */
export function showGitError(
  error: unknown,
  { capture = false, onStashAndPull }: { capture?: boolean; onStashAndPull?: () => Promise<unknown> } = {},
): void {
  if (capture) captureRendererException(error, { featureArea: 'git' })
  if (!onStashAndPull || !isPullBlockedByLocalChanges(error)) return showFailure(error)
  showFailure(error, {
    actionProps: {
      children: t('Stash and pull'),
      variant: 'secondary',
      onPress: () => {
        onStashAndPull().catch((failure: unknown) => showGitError(failure, { capture }))
      },
    },
  })
}

let mergeFailure: string | undefined

/** What was in the way of the last merge may be gone by the next one. */
export function withdrawMergeFailure(): void {
  if (mergeFailure) toast.close(mergeFailure)
  mergeFailure = undefined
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
  mergeFailure = toast.danger(error ? translateKnownMessage(error) : t('git.merge.failed'), { description })
}
