import { isThreadAtWork, type Thread } from '../../../contracts/records/threads/thread.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { t } from '../../../frame/text/t.ts'
import { branchStays, type LossLook, WorktreeLosses } from './worktreeLosses.tsx'

const MAX_NAMED = 5

/** Names the threads that go too and of which nobody thinks: archived ones, which no list shows, and those at work. */
export function askToDeleteWorktree(
  name: string,
  threads: readonly Thread[],
  look: LossLook,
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
        <WorktreeLosses look={look} />
        <p>{branchStays()}</p>
        <NamedThreads heading={t('Still at work')} threads={threads.filter(isThreadAtWork)} />
        <NamedThreads heading={t('Archived threads')} threads={threads.filter(({ archived }) => archived)} />
      </div>
    ),
    confirmLabel: t('Delete worktree'),
  })
}

function NamedThreads({ heading, threads }: { heading: string; threads: readonly Thread[] }) {
  if (threads.length === 0) return null
  const unnamed = threads.length - MAX_NAMED
  return (
    <div>
      <p className="font-medium text-foreground">{heading}</p>
      <ul>
        {threads.slice(0, MAX_NAMED).map(({ id, title }) => (
          <li key={id} className="truncate">
            {title}
          </li>
        ))}
        {unnamed > 0 && <li>{t('{count} more', { count: unnamed })}</li>}
      </ul>
    </div>
  )
}
