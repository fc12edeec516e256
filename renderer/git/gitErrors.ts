import { isRecord } from '../contracts/helpers/isRecord.ts'
import { describeError, isPullBlockedByLocalChanges } from '../frame/text/describeError.ts'
import { translateKnownMessage } from '../frame/text/knownMessages.ts'
import { t } from '../frame/text/t.ts'
import { captureRendererException } from '../frame/telemetry/crashReporting.ts'
import { showFailure } from '../frame/toast/showFailure.ts'
import { toast, type ToastOptions } from '../frame/toast/toast.ts'
import { copyText } from '../frame/util/copyText.ts'
import type { HostFunctionName } from '../runtime/bridge.ts'
import type { ReportOptions } from '../runtime/failureReports.ts'

/**
 * Withdraws errors that are outdated: a pull makes a rejected push possible, committing a merge ends its
 * conflicts, and an error on one branch doesn't apply to the next.
 */
export const OUTDATED_GIT_ERROR: ReportOptions = {
  identify: ([payload]) => isRecord(payload) && (payload.projectLocation ?? payload.worktreeLocation),
  settledBy: [
    'gitPull',
    'gitPullRebase',
    'gitPush',
    'gitSync',
    'gitSyncRebase',
    'gitCommit',
    'gitAbortMerge',
    'gitSwitchBranch',
  ] satisfies HostFunctionName[],
}

/**
 * Whether a git hook has refused the command. Don't retry it then: it would fail again, perhaps after minutes
 * of tests.
 */
export const isRefusedByHook = (error: unknown): boolean =>
  isRecord(error) && error.code === 'git_hook_failed'

/** Shows why a git command failed. If only local changes block it, offers to stash them. */
export function showGitError(
  error: unknown,
  { capture = false, onStashAndPull }: { capture?: boolean; onStashAndPull?: () => Promise<unknown> } = {},
): void {
  if (capture) captureRendererException(error, { featureArea: 'git' })
  if (!onStashAndPull || !isPullBlockedByLocalChanges(error))
    return showFailure(error, { ...(isRefusedByHook(error) && failureDetails(error)), ...OUTDATED_GIT_ERROR })
  showFailure(error, {
    ...OUTDATED_GIT_ERROR,
    actionProps: {
      children: t('Stash and pull'),
      variant: 'secondary',
      onPress: () => {
        onStashAndPull().catch((failure: unknown) => showGitError(failure, { capture }))
      },
    },
  })
}

const MAX_DETAIL_LINES = 12
const MAX_DETAIL_LENGTH = 800

/**
 * Returns git's output as the details of a toast. The output of a hook says what to fix, so the toast shows
 * its beginning and lets the user copy all of it.
 */
export function failureDetails(error: unknown): ToastOptions {
  const { summary, details } = describeError(error)
  if (!details) return {}
  // Remove the line that the title already shows.
  const isTitle = (line: string) =>
    line.replace(/^(fatal|error): /, '').toLowerCase() === summary.toLowerCase()
  const lines = details.split('\n').filter((line) => !isTitle(line))
  const shown = lines.slice(0, MAX_DETAIL_LINES).join('\n').slice(0, MAX_DETAIL_LENGTH)
  return {
    description: shown === lines.join('\n') ? shown : `${shown}\n…`,
    actionProps: {
      children: t('Copy details'),
      isCopy: true,
      onPress: () => void copyText(details).catch(showFailure),
    },
  }
}

let mergeFailure: string | undefined

/** Shows why a merge failed, until the merge is over or the next one begins. */
export function toastMergeFailure(title: string, description: ToastOptions['description']): void {
  withdrawMergeFailure()
  mergeFailure = toast.danger(title, { description })
}

/** Closes the error of the last merge, which may not apply to the next one. */
export function withdrawMergeFailure(): void {
  if (mergeFailure) toast.close(mergeFailure)
  mergeFailure = undefined
}

/** Shows why a merge failed, and which files have conflicts. */
export function showMergeFailure({
  error,
  conflictFiles = [],
}: {
  error?: string | undefined
  conflictFiles?: readonly string[] | undefined
}): void {
  const description =
    conflictFiles.length > 0 && t('Conflicts:\n{files}', { files: conflictFiles.join('\n') })
  toastMergeFailure(error ? translateKnownMessage(error) : t('git.merge.failed'), description)
}
