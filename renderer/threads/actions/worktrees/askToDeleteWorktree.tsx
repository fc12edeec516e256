import { isThreadAtWork, type Thread } from '../../../contracts/records/threads/thread.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { NamedList } from '../../../frame/controls/NamedList.tsx'
import { t } from '../../../frame/text/t.ts'
import { branchStays, type LossSearch, WorktreeLosses } from './worktreeLosses.tsx'

/**
 * Asks the user whether to delete a worktree with its threads. Names those threads that are easily
 * overlooked: archived ones, which aren't in the sidebar, and those whose agents are working.
 */
export function askToDeleteWorktree(
  name: string,
  threads: readonly Thread[],
  lossSearch: LossSearch,
): Promise<boolean> {
  return askToConfirm({
    title: t('Delete worktree?'),
    body: (
      <div className="flex flex-col gap-2 wrap-anywhere">
        <p>
          {t(
            '{count, plural, =0 {This deletes the worktree of {name}.} one {This deletes the worktree of {name} and its thread.} other {This deletes the worktree of {name} and its # threads.}}',
            { name, count: threads.length },
          )}
        </p>
        <WorktreeLosses search={lossSearch} />
        <p>{branchStays()}</p>
        <NamedList heading={t('Still working')} names={titlesOf(threads.filter(isThreadAtWork))} />
        <NamedList
          heading={t('Archived threads')}
          names={titlesOf(threads.filter(({ archived }) => archived))}
        />
      </div>
    ),
    confirmLabel: t('Delete worktree'),
  })
}

const titlesOf = (threads: readonly Thread[]) => threads.map(({ title }) => title)
