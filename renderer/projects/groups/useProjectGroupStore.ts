/*
 * Holds the manual grouping and a list of recently used projects, and keeps both as one JSON
 * record in storage. Changes made here go through `save`, which updates the store and then writes
 * the record, while a storage event from another window reloads it. The recent list decides which
 * member of a group is preferred.
 */
import * as z from 'zod'
import { create } from 'zustand'
import type { Project } from '../../contracts/records/projects/project.ts'
import { readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'
import { isProjectHostOffline } from '../../remote/servers/availability.ts'
import type { ProjectGroupOverrides } from './buildProjectGroups.ts'

const STORAGE_KEY = 'quorvane-project-groups-v1'
const MAX_RECENT_PROJECTS = 100

const StoredSchema = z.object({
  manualGroups: z.record(z.string(), z.string()),
  recentProjectIds: z.array(z.string()),
})
type Stored = ProjectGroupOverrides & { recentProjectIds: readonly string[] }

type ProjectGroupState = Stored & {
  setOverrides: (overrides: ProjectGroupOverrides) => void
  markProjectUsed: (projectId: string) => void
}

/**
 * The user's grouping of projects, and the projects that the user has last worked in. Shared by all windows.
 */
export const useProjectGroupStore = create<ProjectGroupState>()((set, get) => {
  const save = (change: Partial<Stored>) => {
    // The store has to be updated first, because `get` then supplies the complete record. Writing
    // just `change` would drop the other field from storage.
    set(change)
    const { manualGroups, recentProjectIds } = get()
    writeStoredJson(STORAGE_KEY, { manualGroups, recentProjectIds })
  }
  // Browsers send this event to the other windows and not to the one that wrote, so reloading here
  // can't cause a loop of writes.
  globalThis.addEventListener?.('storage', ({ key }) => key === STORAGE_KEY && set(readStored()))
  return {
    ...readStored(),
    setOverrides: ({ manualGroups }) => save({ manualGroups }),
    markProjectUsed(projectId) {
      const recent = get().recentProjectIds
      if (recent[0] === projectId) return
      // A set keeps the first occurrence, so using `b` with `[a, b, c]` gives `[b, a, c]`. The
      // slice drops the projects used longest ago.
      save({ recentProjectIds: [...new Set([projectId, ...recent])].slice(0, MAX_RECENT_PROJECTS) })
    },
  }
})

/**
 * Returns the project to use when the user switches to a group: the last used one whose machine can be
 * reached.
 */
export function preferredGroupMember(
  group: { members: readonly Project[] },
  isAllowed: (project: Project) => boolean = () => true,
): Project | undefined {
  const allowed = group.members.filter(isAllowed)
  const reachable = allowed.filter((member) => !isProjectHostOffline(member))
  // If every allowed member is offline, one of them is still returned. The result is undefined
  // only if no member is allowed.
  const members = reachable.length > 0 ? reachable : allowed
  const lastId = useProjectGroupStore
    .getState()
    .recentProjectIds.find((id) => members.some((member) => member.id === id))
  return members.find(({ id }) => id === lastId) ?? members[0]
}

function readStored(): Stored {
  return (
    StoredSchema.safeParse(readStoredJson(STORAGE_KEY)).data ?? { manualGroups: {}, recentProjectIds: [] }
  )
}
