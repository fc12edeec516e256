/*
 * Turns one entry of the sidebar's list model into the row that draws it. The project comes from
 * the entry's thread or group, so labels and "Show more" rows, which have neither, are returned
 * before the check for a missing project.
 */
import { ChevronDown } from 'lucide-react'
import { t } from '../../frame/text/t.ts'
import { useProject } from '../../state/selectors/records.ts'
import { FLAT_LIST_ID, type SidebarListEntry } from '../model/listEntries.ts'
import { defaultLimitOf } from '../model/useListEntries.ts'
import { SidebarButton } from '../SidebarButton.tsx'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { DoneSectionLabel } from './DoneSectionLabel.tsx'
import { SidebarThreadRow } from './SidebarThreadRow.tsx'
import { ThreadGroupRow } from './ThreadGroupRow.tsx'
import { WorktreeGroupRow } from './WorktreeGroupRow.tsx'

/** `listId` is a project's id, or `FLAT_LIST_ID` for the list with the threads of all projects. */
export function SidebarListRow({ entry, listId }: { entry: SidebarListEntry; listId: string }) {
  // Stays above the early returns, because a hook has to run on each render.
  const project = useProject(projectIdOf(entry))
  const isTagged = listId === FLAT_LIST_ID
  if (entry.kind === 'section-label') return <DoneSectionLabel entry={entry} />
  // In the flat list, an entry with a section counts under its own key, so showing more done
  // threads leaves the limit of the others alone.
  if (entry.kind === 'see-more')
    return <SeeMoreRow limitKey={entry.section && isTagged ? `${listId}:done` : listId} />
  if (!project) return null
  if (entry.kind === 'thread-group')
    return <ThreadGroupRow group={entry.group} project={project} isTagged={isTagged} />
  // React reserves `key` and doesn't pass it on as a prop, so it is taken out before the spread.
  const { key: _key, ...row } = entry
  if (row.kind === 'worktree-group')
    return <WorktreeGroupRow {...row} project={project} isTagged={isTagged} />
  return <SidebarThreadRow {...row} project={project} isTagged={isTagged && !row.inGroup} />
}

/**
 * A group belongs to the project of its first thread. An empty group gives undefined, and then no
 * row is drawn.
 */
function projectIdOf(entry: SidebarListEntry): string | undefined {
  if (entry.kind === 'thread') return entry.thread.projectId
  return 'group' in entry ? entry.group.threads[0]?.projectId : undefined
}

export function SeeMoreRow({ limitKey }: { limitKey: string }) {
  return (
    <SidebarButton
      className="text-xs text-muted"
      icon={<ChevronDown aria-hidden />}
      label={t('Show more')}
      onPress={() => useSidebarUiStore.getState().showMore(limitKey, defaultLimitOf(limitKey))}
    />
  )
}
