import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { isLocalProject, projectEnvironmentKey } from '../machines/machine.ts'

/** The copies of a project on several machines, with at most one copy on each. */
export type ProjectGroup = {
  /** The id of the group's first project. */
  id: string
  anchor: Project
  members: Project[]
  /**
   * Maps project ids to keys. Projects with the same key share their settings, because they belong to the
   * same repository or the user has grouped them.
   */
  syncKeys: Record<string, string | null>
}

export type ProjectGrouping = { groups: ProjectGroup[]; groupByProjectId: ReadonlyMap<string, ProjectGroup> }

/**
 * The user's manual grouping. Maps a project's id to `group:` with a random id, or to `solo:` with its own
 * id.
 */
export type ProjectGroupOverrides = { manualGroups: Readonly<Record<string, string>> }

type GroupRecord = Pick<ProjectGroup, 'anchor' | 'members' | 'syncKeys'> & {
  environments: Set<string>
  names: Set<string>
  repoKey: string | null
  /** Whether no project may join the group automatically, for example because the user created it. */
  manual: boolean
}

const HOME_GROUP = 'home'

/**
 * Groups projects across machines. Each group takes the place of the earliest of its projects in `projects`.
 */
export function buildProjectGroups(
  projects: readonly Project[],
  repoKeyOf: (project: Project) => string | null,
  { manualGroups }: ProjectGroupOverrides,
): ProjectGrouping {
  const records: GroupRecord[] = []
  const closedGroups = new Map<string, GroupRecord>()
  const start = (anchor: Project, manual: boolean) => {
    const record = newProjectGroupRecord(anchor, manual)
    records.push(record)
    return record
  }
  /**
   * Returns the manual group with this id. A group has at most one project per machine or WSL distribution,
   * so if it already has another project from this project's machine, returns a separate group.
   */
  const closedGroup = (id: string, project: Project) => {
    const known = closedGroups.get(id)
    if (known && !known.environments.has(projectEnvironmentKey(project))) return known
    const record = start(project, true)
    if (!known) closedGroups.set(id, record)
    return record
  }

  for (const project of projects.toSorted((a, b) => projectEnvironmentRank(a) - projectEnvironmentRank(b))) {
    const repoKey = repoKeyOf(project)
    const manualId = manualGroups[project.id]
    if (isHomeProject(project)) {
      addProjectGroupMember(closedGroup(HOME_GROUP, project), project, null)
    } else if (projectGroupNameKey(project) === '') {
      addProjectGroupMember(start(project, true), project, repoKey)
    } else if (manualId) {
      addProjectGroupMember(closedGroup(manualId, project), project, repoKey, `manual:${manualId}`)
    } else {
      const match = records.find((record) => canJoinProjectGroup(record, project, repoKey))
      addProjectGroupMember(match ?? start(project, false), project, repoKey)
    }
  }

  const groupByProjectId = new Map<string, ProjectGroup>()
  for (const { anchor, members, syncKeys } of records) {
    const group = { id: anchor.id, anchor, members, syncKeys }
    for (const { id } of members) groupByProjectId.set(id, group)
  }
  return {
    groups: [...new Set(projects.flatMap(({ id }) => groupByProjectId.get(id) ?? []))],
    groupByProjectId,
  }
}

export type ProjectGroupBucket = { id: string; group: ProjectGroup | undefined; members: Project[] }

/**
 * Combines the copies of each project, for lists with one row per project. A row has the id of its first
 * project.
 */
export function groupProjectsByGroup(
  projects: readonly Project[],
  grouping: ProjectGrouping,
): ProjectGroupBucket[] {
  const buckets = new Map<ProjectGroup | string, Project[]>()
  for (const project of projects) {
    const key = grouping.groupByProjectId.get(project.id) ?? project.id
    buckets.set(key, [...(buckets.get(key) ?? []), project])
  }
  return [...buckets].map(([key, listed]) => {
    const group = typeof key === 'string' ? undefined : key
    const position = ({ id }: Project) => group?.members.findIndex((member) => member.id === id) ?? 0
    const members = listed.toSorted((a, b) => position(a) - position(b))
    return { id: members[0]!.id, group, members }
  })
}

function newProjectGroupRecord(anchor: Project, manual: boolean): GroupRecord {
  return {
    anchor,
    members: [],
    syncKeys: {},
    environments: new Set(),
    names: new Set(),
    repoKey: null,
    manual,
  }
}

function addProjectGroupMember(
  group: GroupRecord,
  project: Project,
  repoKey: string | null,
  syncKey = repoKey,
) {
  group.members.push(project)
  group.syncKeys[project.id] = syncKey
  group.environments.add(projectEnvironmentKey(project))
  group.names.add(projectGroupNameKey(project))
  group.repoKey ??= repoKey
}

function canJoinProjectGroup(group: GroupRecord, project: Project, repoKey: string | null): boolean {
  const isSame =
    group.repoKey && repoKey ? group.repoKey === repoKey : group.names.has(projectGroupNameKey(project))
  return isSame && !group.manual && !group.environments.has(projectEnvironmentKey(project))
}

const projectGroupNameKey = ({ name }: Project) => name.trim().toLocaleLowerCase()

/** Sorts this machine first, then its WSL distributions, paired machines, and their WSL distributions. */
function projectEnvironmentRank(project: Project): number {
  return (isLocalProject(project) ? 0 : 2) + (project.location.kind === 'wsl' ? 1 : 0)
}
