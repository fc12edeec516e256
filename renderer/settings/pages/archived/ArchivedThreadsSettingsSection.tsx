import { ArchiveRestore, GitBranch, Trash2 } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { ThreadProviderIcon } from '../../../agents/icon/ThreadProviderIcon.tsx'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { ConfirmPopover } from '../../../frame/controls/ConfirmPopover.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { pathBasename } from '../../../frame/util/paths.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import { seenNow } from '../../../runtime/connections/seenNow.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useProject } from '../../../state/selectors/records.ts'
import { unarchiveThreadCommand } from '../../../threads/actions/catalog/threadCommands.ts'
import { reportCommandFailure } from '../../../threads/actions/outcomes/reportCommandFailure.ts'
import { deleteThreadAndWait } from '../../../threads/actions/removal/deleteThreadCommand.ts'
import { deleteThreadsAndWorktreesCommand } from '../../../threads/actions/removal/removeThreadsCommand.ts'
import { hasOwnWorktree } from '../../../threads/actions/removal/worktreeGroups.ts'
import { branchStays } from '../../../threads/actions/worktrees/worktreeLosses.tsx'
import type { HostConnectionAdapter } from '../../../threads/hostConnectionAdapter.ts'
import { PAGE_ROWS } from '../../search/rows/pages.ts'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { projectLabel } from '../../../projects/projectLabel.ts'
import { ArchivedMachineSelector } from './ArchivedMachineSelector.tsx'
import { useArchivedMachineOptions } from './useArchivedMachineOptions.tsx'

type ArchivedDeletion = {
  key: string
  label: string
  threads: readonly Thread[]
  /**
   * The connection to the host when the user was asked to confirm. The confirmation isn't valid for another
   * connection.
   */
  owner: HostConnectionAdapter | undefined
}

/** How many rows to add at a time. Rendering thousands of rows with their buttons would take seconds. */
const ROWS_AT_ONCE = 100

type Props = { machineId: string; onMachineChange: (machineId: string) => void }

export function ArchivedThreadsSettingsSection(props: Props) {
  const { selectedMachine, connectionKey, unavailable, canOperate, remoteSession } =
    useArchivedMachineOptions(props.machineId)
  const locale = useActiveLocale()
  const isCompact = useCompactLayout()
  const [pending, setPending] = useState<ArchivedDeletion>()
  const [shownCount, setShownCount] = useState(ROWS_AT_ONCE)
  const archived = useAppStore(
    useShallow(({ threads }) =>
      threads.filter(
        (thread) => selectedMachine && thread.archived && thread.remoteServerId === connectionKey,
      ),
    ),
  )
  const newestFirst = useMemo(
    () => archived.toSorted((a, b) => archivedAt(b).getTime() - archivedAt(a).getTime()),
    [archived],
  )
  const days = useMemo(() => groupByDay(newestFirst), [newestFirst])
  const shown = new Set(newestFirst.slice(0, shownCount))

  function confirm({ threads, owner }: ArchivedDeletion): void {
    setPending(undefined)
    if (!canOperate) return
    // Another window may have restored some of the threads before the user confirmed, so leave those out.
    const still = archived.filter((thread) => threads.some(({ id }) => id === thread.id))
    if (!remoteSession) {
      deleteThreadsAndWorktreesCommand(still).catch((error: unknown) => reportCommandFailure(error))
    } else if (still[0] && owner?.isCurrent() && owner.connectionKey === connectionKey)
      ignoreFailure(deleteThreadAndWait(still[0], seenNow()))
  }

  function deletion(key: string, label: string, threads: readonly Thread[], trigger: ReactNode) {
    const isOne = key.startsWith('thread:')
    if (remoteSession && !isOne) return null
    return (
      <ConfirmPopover
        isOpen={pending?.key === key}
        onOpenChange={(isOpen) =>
          setPending(isOpen ? { key, label, threads, owner: hostAdapterFor(threads[0]) } : undefined)
        }
        trigger={trigger}
        placement="bottom end"
        title={isOne ? t('Delete this thread?') : t('Delete archived threads?')}
        body={
          <>
            {isOne
              ? t('“{label}” will be permanently deleted.', { label })
              : t('{label}: all archived threads will be permanently deleted.', { label })}
            {!remoteSession && threads.some(hasOwnWorktree) && (
              <>
                <span className="mt-1 block">
                  {t('Worktrees that no other thread uses will be removed too.')}
                </span>
                <span className="mt-1 block">{branchStays()}</span>
              </>
            )}
          </>
        }
        actions={[{ label: t('Delete'), variant: 'danger', onPress: () => pending && confirm(pending) }]}
      />
    )
  }
  const trashButton = (label: string) => (
    <IconButton label={label} isDisabled={!canOperate}>
      <Trash2 className="text-danger" />
    </IconButton>
  )

  return (
    <SettingsPage
      anchorId={PAGE_ROWS.archived.anchor}
      title={t('Archived threads')}
      actions={deletion(
        'all',
        selectedMachine?.label ?? '',
        archived,
        <Button size="sm" variant="secondary" isDisabled={!canOperate || archived.length === 0}>
          {t('Delete all')}
        </Button>,
      )}
    >
      {isCompact && <ArchivedMachineSelector {...props} />}
      {unavailable && (
        <p role="status" className="text-sm text-warning">
          {t("This machine can't be reached. Its threads can be restored or deleted once it is back.")}
        </p>
      )}
      {archived.length === 0 && <p className="text-sm text-muted">{t('No archived threads.')}</p>}
      {days
        .filter(({ threads }) => shown.has(threads[0]!))
        .map(({ key, date, threads }) => {
          const dateLabel = date.toLocaleDateString(locale, { dateStyle: 'full' })
          return (
            <section key={key} aria-label={dateLabel}>
              <div className="flex min-h-row items-center justify-between">
                <h2 className="text-xs font-medium text-muted">{dateLabel}</h2>
                {deletion(
                  key,
                  dateLabel,
                  threads,
                  trashButton(t('Delete the threads from {dateLabel}', { dateLabel })),
                )}
              </div>
              <ul className="divide-y divide-border border-t border-border">
                {threads
                  .filter((thread) => shown.has(thread))
                  .map((thread) => (
                    <ArchivedThreadRow key={thread.id} thread={thread}>
                      <IconButton
                        label={t('Restore {title}', { title: thread.title })}
                        tooltip={t('Restore')}
                        tooltipDelay={150}
                        isDisabled={!canOperate}
                        onPress={() => unarchiveThreadCommand(thread.id)}
                      >
                        <ArchiveRestore />
                      </IconButton>
                      {deletion(
                        `thread:${thread.id}`,
                        thread.title,
                        [thread],
                        trashButton(t('Delete {title}', { title: thread.title })),
                      )}
                    </ArchivedThreadRow>
                  ))}
              </ul>
            </section>
          )
        })}
      {archived.length > shownCount && (
        <Button fullWidth variant="ghost" onPress={() => setShownCount(shownCount + ROWS_AT_ONCE)}>
          {t('Show more')}
        </Button>
      )}
    </SettingsPage>
  )
}

function ArchivedThreadRow({ thread, children }: { thread: Thread; children: ReactNode }) {
  const project = useProject(thread.projectId)
  const archivedTime = archivedAt(thread).toLocaleTimeString(useActiveLocale(), { timeStyle: 'short' })
  const worktreeLabel = thread.worktreePath && (thread.worktreeBranch ?? pathBasename(thread.worktreePath))
  return (
    <li className="flex items-center gap-1 py-2">
      <ThreadProviderIcon thread={thread} tone="inactive" className="size-4 shrink-0" />
      <div className="ml-2 min-w-0 flex-1 text-xs text-muted">
        <p className="truncate text-sm text-foreground">{thread.title}</p>
        <p className="truncate">
          {project && `${projectLabel(project)} · `}
          {t('Archived at {archivedTime}', { archivedTime })}
        </p>
        {worktreeLabel && (
          <p className="flex items-center gap-1">
            <GitBranch aria-hidden className="size-3 shrink-0" />
            <span className="truncate">{t('Worktree {worktreeLabel}', { worktreeLabel })}</span>
          </p>
        )}
      </div>
      {children}
    </li>
  )
}

const archivedAt = (thread: Thread) => new Date(thread.archivedAt ?? thread.updatedAt)

function groupByDay(sorted: readonly Thread[]) {
  const days: { key: string; date: Date; threads: Thread[] }[] = []
  for (const thread of sorted) {
    const date = archivedAt(thread)
    const key = date.toDateString()
    const last = days.at(-1)
    if (last?.key === key) last.threads.push(thread)
    else days.push({ key, date, threads: [thread] })
  }
  return days
}
