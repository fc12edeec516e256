import type { ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'

type StashOutcome = ProcedureResult<'gitAbortMerge'>

/**
 * Reports whether the changes that were stashed for a merge could be reapplied. Pass `folder` if the merge
 * wasn't ended by the user, but by an agent or a terminal. The user may be away then, so a warning stays open
 * until it is closed. A warning that changes are still in the stash always stays open.
 */
export function showStashOutcome(outcome: StashOutcome, folder?: string): void {
  const place = folder === undefined ? {} : { description: folder, timeout: 0 }
  if (outcome.stashReapplied) toast.success(t('git.pull.stashReapplied'))
  else if (outcome.reapplyConflicting) toast.warning(t('git.pull.reapplyConflicts'), place)
  else if (outcome.leftInStash) warnOfLeftFiles(outcome, folder)
  else if (outcome.stashPreserved) toast.warning(stillInStash(outcome), { ...place, timeout: 0 })
}

/**
 * Says that the changes are still stashed, with a command to restore them. Older hosts don't name the stash,
 * so the command then takes the latest one.
 */
export const stillInStash = ({ keptStash }: { keptStash?: string | undefined }): string =>
  t('git.pull.stashPreserved', { command: keptStash ? `git stash apply ${keptStash}` : 'git stash pop' })

/**
 * The host names the stash if it can be applied as it is, which is the case after conflicts were undone.
 * Otherwise, new changes to the same files are in the way.
 */
function warnOfLeftFiles({ leftInStash = [], keptStash }: StashOutcome, folder?: string): void {
  const text = keptStash
    ? t('Your changes to these files are still in the stash. Run {command} in a terminal to get them back.', {
        command: `git stash apply ${keptStash}`,
      })
    : t('Some files have changed in the meantime, so your changes to them are still in the stash.')
  toast.warning(text, { description: listBelow(folder, leftInStash), timeout: 0 })
}

/**
 * Lists files below the name of their folder, because this toast also appears in windows that show another
 * project.
 */
export const listBelow = (folder: string | undefined, files: readonly string[]): string =>
  [...(folder === undefined ? [] : [`${folder}:`]), ...files].join('\n')
