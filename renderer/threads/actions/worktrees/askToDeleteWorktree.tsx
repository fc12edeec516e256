import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { t } from '../../../frame/text/t.ts'
import { worktreeLosses } from './worktreeLosses.ts'

const MAX_NAMED = 5

/** Names the archived threads that go too: no list shows them, so nobody would think of them. */
export function askToDeleteWorktree(name: string, threads: readonly Thread[]): Promise<boolean> {
  const archived = threads.filter((thread) => thread.archived)
  const unnamed = archived.length - MAX_NAMED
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
        <p>{worktreeLosses()}</p>
        {archived.length > 0 && (
          <div>
            <p className="font-medium text-foreground">{t('Archived threads')}</p>
            <ul>
              {archived.slice(0, MAX_NAMED).map(({ id, title }) => (
                <li key={id} className="truncate">
                  {title}
                </li>
              ))}
              {unnamed > 0 && <li>{t('{count} more', { count: unnamed })}</li>}
            </ul>
          </div>
        )}
      </div>
    ),
    confirmLabel: t('Delete worktree'),
  })
}
