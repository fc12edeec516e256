/*
 * Folds project records that resolve to the same location key into one, and settles field by field
 * which record's value wins. The list pass merges each later duplicate into the record already
 * held for its key, so a third duplicate meets the result of the first two. Records passed in
 * aren't mutated: every merge builds a new object. Besides the list, the caller gets a map from
 * the dropped ids to the ids that replaced them.
 */
import type {
  Project,
  ProjectScripts,
  ProjectSearchSettings,
} from '../../contracts/records/projects/project.ts'
import type { PathCaseOptions } from '../app/env.ts'
import type { ProjectIdMap } from '../app/projectIds.ts'
import { projectLocationKey } from './projectLocationKey.ts'

/** Keeps the first project of each folder, and merges the settings of its duplicates into it. */
export function dedupeProjectsByLocation(
  projects: Project[],
  options: PathCaseOptions,
): { projects: Project[]; duplicateIds: ProjectIdMap } {
  // Holds the merged result so far for each folder. A Map keeps insertion order, and setting an
  // existing key doesn't move it, so a merged project stays where its first record stood.
  const byKey = new Map<string, Project>()
  const duplicateIds = new Map<string, string>()
  for (const project of projects) {
    const key = projectLocationKey(project, options)
    const kept = byKey.get(key)
    byKey.set(key, kept ? mergeProjectRecords(kept, project) : project)
    // A merge keeps the first record's id, so with duplicates a, b and c, both b and c map
    // directly to a. Records that share an id are merged without an entry, since an id must not
    // map to itself.
    if (kept && kept.id !== project.id) duplicateIds.set(project.id, kept.id)
  }
  // Without duplicates the original array is returned, so that callers can detect "no change" by
  // reference.
  return { projects: byKey.size === projects.length ? projects : [...byKey.values()], duplicateIds }
}

/**
 * Merges two projects that turned out to be the same folder. Where both have a setting, that of the first is
 * used.
 */
export function mergeProjectRecords(survivor: Project, absorbed: Project): Project {
  const merged: Project = { ...survivor }
  for (const field of adoptedFields) {
    // Only null and undefined count as missing. An empty list or string in the survivor still
    // wins.
    if (survivor[field] == null && absorbed[field] != null)
      Object.assign(merged, { [field]: absorbed[field] })
  }
  if (survivor.scripts || absorbed.scripts) {
    merged.scripts = mergeProjectScripts(survivor.scripts ?? {}, absorbed.scripts ?? {})
  }
  if (survivor.mcpServers || absorbed.mcpServers) {
    merged.mcpServers = mergeMcpServers(survivor.mcpServers ?? [], absorbed.mcpServers ?? [], absorbed.id)
  }
  if (survivor.pluginOverrides || absorbed.pluginOverrides) {
    merged.pluginOverrides = { ...absorbed.pluginOverrides, ...survivor.pluginOverrides }
  }
  if (survivor.searchSettings || absorbed.searchSettings) {
    merged.searchSettings = mergeSearchSettings(survivor.searchSettings ?? {}, absorbed.searchSettings ?? {})
  }
  return merged
}

/**
 * Fields taken over as a whole. For example, the pinned branches of the two projects aren't
 * combined.
 */
const adoptedFields = [
  'icon',
  'lastDraftConfig',
  'worktreeLocation',
  'worktreeBaseBranch',
  'pinnedBranches',
  'ghAccount',
  'workspaceId',
] as const satisfies (keyof Project)[]

export function mergeProjectScripts(survivor: ProjectScripts, absorbed: ProjectScripts): ProjectScripts {
  const merged: ProjectScripts = { ...absorbed, ...survivor }
  if (survivor.actions || absorbed.actions) {
    merged.actions = unionBy(survivor.actions ?? [], absorbed.actions ?? [], (action) => action.id)
  }
  // The spread above lets a key that the survivor holds as undefined or null hide the absorbed
  // script, so both scripts are filled in again here.
  for (const script of ['setupScript', 'cleanupScript'] as const) {
    if (survivor[script] == null && absorbed[script] != null) merged[script] = absorbed[script]
  }
  if (survivor.worktreeCopyPatterns || absorbed.worktreeCopyPatterns) {
    merged.worktreeCopyPatterns = [
      ...new Set([...(survivor.worktreeCopyPatterns ?? []), ...(absorbed.worktreeCopyPatterns ?? [])]),
    ]
  }
  return merged
}

type McpServers = NonNullable<Project['mcpServers']>

/**
 * Combines the MCP servers of both projects. Of two with the same name, keeps only the first. If two
 * different servers share an id, the second gets a new one.
 */
function mergeMcpServers(survivor: McpServers, absorbed: McpServers, absorbedProjectId: string): McpServers {
  const usedIds = new Set<string>()
  return unionBy(survivor, absorbed, (server) => server.name.toLowerCase()).map((server) => {
    let id = server.id
    // Tries suffixes until the id is free. If both projects have a server with id `s` but
    // different names, and the absorbed project is `b`, the second server becomes `b:s:0`.
    for (let n = 0; usedIds.has(id); n += 1) id = `${absorbedProjectId}:${server.id}:${n}`
    usedIds.add(id)
    return id === server.id ? server : { ...server, id }
  })
}

function mergeSearchSettings(
  survivor: ProjectSearchSettings,
  absorbed: ProjectSearchSettings,
): ProjectSearchSettings {
  // An explicit false in the survivor counts as a choice and isn't replaced by the absorbed value.
  const useIgnoreFiles = survivor.useIgnoreFiles ?? absorbed.useIgnoreFiles
  return {
    ...(useIgnoreFiles !== undefined && { useIgnoreFiles }),
    ...((survivor.exclude || absorbed.exclude) && { exclude: { ...absorbed.exclude, ...survivor.exclude } }),
  }
}

function unionBy<T>(kept: T[], added: T[], keyOf: (item: T) => string): T[] {
  // Added items are compared only with the kept ones, and the kept ones come first in the result.
  const known = new Set(kept.map(keyOf))
  return [...kept, ...added.filter((item) => !known.has(keyOf(item)))]
}
