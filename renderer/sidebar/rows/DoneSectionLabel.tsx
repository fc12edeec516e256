/*
 * Draws the heading above finished threads, which folds the section and offers to clear it.
 * Clearing asks for confirmation first, then archives or deletes the threads, depending on
 * `useRemovesByDeleting`. The wording, icon and command all follow that one choice.
 */
import { Archive, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { ConfirmPopover } from '../../frame/controls/ConfirmPopover.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import {
  archiveThreadsCommand,
  deleteThreadsCommand,
} from '../../threads/actions/removal/removeThreadsCommand.ts'
import type { DoneLabelEntry } from '../model/listEntries.ts'
import { SidebarButton } from '../SidebarButton.tsx'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { Chevron, useRemovesByDeleting } from './rowControls.tsx'

export function DoneSectionLabel({ entry }: { entry: DoneLabelEntry }) {
  // `doneCount` is the number in the label, while `doneThreads` holds what can be cleared. The two
  // may differ, and the clear button disappears when `doneThreads` is empty.
  const { collapsed, collapseKey, doneCount, doneThreads } = entry
  return (
    <SidebarButton
      className="text-xs text-muted"
      icon={<Chevron isOpen={!collapsed} />}
      label={t('Done ({doneCount})', { doneCount })}
      isExpanded={!collapsed}
      onPress={() => useSidebarUiStore.getState().setWorktreeCollapsed(collapseKey, !collapsed)}
      suffix={doneThreads.length > 0 && <ClearDoneButton entry={entry} />}
    />
  )
}

function ClearDoneButton({ entry: { doneThreads, doneCount } }: { entry: DoneLabelEntry }) {
  const [isAsking, setAsking] = useState(false)
  const deletes = useRemovesByDeleting()
  // Counts what will really be removed. With 5 done threads of which 3 can be cleared, the heading
  // says 5, the question says 3, and a sentence explains the difference.
  const count = doneThreads.length
  const title = t(deletes ? 'Delete done threads' : 'Archive done threads')
  const effect = deletes
    ? t('{count, plural, one {# thread} other {# threads}} will be permanently deleted.', { count })
    : t('{count, plural, one {# thread} other {# threads}} will be archived.', { count })
  function clear() {
    // Chosen from the same flag as the title and text, so the user gets the action that was
    // announced.
    const command = deletes ? deleteThreadsCommand : archiveThreadsCommand
    command(doneThreads)
    setAsking(false)
  }
  // The trigger loses its hover class while the question is open, so it stays visible when the
  // pointer moves to the popover.
  return (
    <ConfirmPopover
      isOpen={isAsking}
      onOpenChange={setAsking}
      title={title}
      body={count < doneCount ? `${effect} ${t('The candidates of experiments are kept.')}` : effect}
      actions={[
        {
          label: t(deletes ? 'Delete' : 'Archive'),
          variant: deletes ? 'danger' : 'secondary',
          onPress: clear,
        },
      ]}
      trigger={
        <IconButton size="sm" label={title} className={isAsking ? '' : 'sidebar-row__on-hover'}>
          {deletes ? <Trash2 /> : <Archive />}
        </IconButton>
      }
    />
  )
}
