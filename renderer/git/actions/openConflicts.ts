import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { closeAfterLeavingThread } from '../../frame/toast/showFailure.ts'
import { clearSubjectFailure, showSubjectFailure } from '../../frame/toast/subjectFailure.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { failureDetails } from '../gitErrors.ts'
import { getTargetStatus, type StatusKey } from '../reviewTarget.ts'

export const isOfOpenConflicts = (error: unknown): boolean =>
  isRecord(error) && error.code === 'open_conflicts'

const subjectOf = ({ storeKey }: StatusKey) => `conflicts of ${storeKey}`

/**
 * Reports conflicts that block a command. The toast closes as soon as somebody, even an agent, works on one
 * of them.
 */
export function notifyOpenConflicts(target: StatusKey, error: unknown): void {
  let told = conflictsOf(target) ?? []
  const stopWatching = useGitStatusStore.subscribe(() => {
    const present = conflictsOf(target)
    if (!present) return
    if (told.some((conflict) => !present.includes(conflict))) return settleOpenConflicts(target)
    // Watch new conflicts, too, because the refused command may have reopened some that were marked as
    // resolved.
    told = present
  })
  const options = { ...failureDetails(error), onClose: stopWatching }
  closeAfterLeavingThread(showSubjectFailure(subjectOf(target), translateErrorMessage(error), options))
}

export const settleOpenConflicts = (target: StatusKey): void => clearSubjectFailure(subjectOf(target))

/** The conflicting files with their revisions, or undefined if the status is only a summary. */
function conflictsOf(target: StatusKey): string[] | undefined {
  const status = getTargetStatus(target)
  if (!status || status.detail === 'summary') return undefined
  return (status.conflictFiles ?? []).map(({ path, revision }) => `${path}|${revision}`)
}
