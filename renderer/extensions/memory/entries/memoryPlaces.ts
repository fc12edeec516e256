/*
 * Translates between the stored place of a memory, the options of the filter and the editor, and
 * the record that is saved. The project options are built first and then feed the filter options.
 * Filter ids come from the same function for options and entries, so that matching is a plain
 * string comparison. The functions keep no state and return new values.
 */
import type { MemoryEntry } from '../../../contracts/records/extensions/memory.ts'
import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { t } from '../../../frame/text/t.ts'
import { parseRemoteEntityId } from '../../../runtime/values/remoteIds.ts'

/*
 * The scope of a memory: all projects or a single one. Projects are identified by the ids of the host that
 * stores the memories.
 */

export type MemoryProject = { id: string; name: string }

/**
 * Exists only as a filter. No memory has it as its place.
 */
export const ALL_MEMORIES = 'all'
/**
 * Serves both as a filter id and as a place in the editor.
 */
export const GLOBAL_MEMORIES = '__global__'
/** The scope of memories whose project doesn't exist on the host. */
const NO_PROJECT = 'no-project'
/**
 * A place in the editor only. The editor replaces it with the memory's own project id, or null,
 * before submitting.
 */
export const UNRESOLVED_PROJECT = '__unresolved_project__'

export const unknownProjectLabel = () => t('A project')

export function buildMemoryProjectOptions(input: {
  projects: readonly Project[]
  connectionKey: string | undefined
  /** The projects that the host returned, with its own ids. */
  hostProjects: readonly Project[]
  isRemoteSession: boolean
  /**
   * If set, drops every project except this one.
   */
  onlyId: string | undefined
}): MemoryProject[] {
  const { connectionKey, hostProjects, isRemoteSession, onlyId } = input
  const projects = input.projects.filter((project) => !isHomeProject(project))
  const own = projects.filter(({ remoteServerId }) => remoteServerId === undefined)
  // Turns the client's ids into those of the host, for example "remote:desk:project:a" into "a"
  // for the connection "desk". Projects of other servers, and ids that can't be parsed, are
  // dropped.
  const ofHost = projects.flatMap(({ id, name, remoteServerId }) => {
    const hostId = remoteServerId === connectionKey ? parseRemoteEntityId(id, 'project')?.remoteId : undefined
    return hostId ? { id: hostId, name } : []
  })
  // The order matters, since the first project with an id wins below. The client's names therefore
  // come before those that the host returned.
  const all = connectionKey
    ? [
        ...ofHost,
        ...(isRemoteSession ? own : []),
        ...hostProjects.filter((project) => !isHomeProject(project)),
      ]
    : own
  // A map removes duplicates by id and keeps the order in which they were added.
  const options = new Map<string, MemoryProject>()
  for (const { id, name } of all) {
    if ((!onlyId || id === onlyId) && !options.has(id)) options.set(id, { id, name })
  }
  return [...options.values()]
}

/**
 * Null, undefined and an empty id all share one filter.
 */
export const projectFilterId = (projectId: string | null | undefined) =>
  projectId ? `project:${projectId}` : NO_PROJECT

export function filterIdOf({ scope, projectId }: Pick<MemoryEntry, 'scope' | 'projectId'>): string {
  return scope === 'global' ? GLOBAL_MEMORIES : projectFilterId(projectId)
}

export function memoryFilterOptions(
  entries: readonly MemoryEntry[],
  projects: readonly MemoryProject[],
  onlyId: string | undefined,
): { id: string; label: string }[] {
  const nameOf = (id: string) => projects.find((project) => project.id === id)?.name ?? unknownProjectLabel()
  const options = new Map([
    [ALL_MEMORIES, t('All memories')],
    [GLOBAL_MEMORIES, t('Everywhere')],
  ])
  for (const id of onlyId ? [onlyId] : projects.map((project) => project.id))
    options.set(projectFilterId(id), nameOf(id))
  // Adds filters for places that only the entries mention. Each unknown project gets an option of
  // its own, and known ones keep the name set above.
  for (const entry of entries) {
    const id = filterIdOf(entry)
    if (!options.has(id)) options.set(id, nameOf(entry.projectId ?? ''))
  }
  return [...options].map(([id, label]) => ({ id, label }))
}

export function matchMemories(
  entries: readonly MemoryEntry[],
  { filter, query, labelOf }: { filter: string; query: string; labelOf: (entry: MemoryEntry) => string },
): MemoryEntry[] {
  // An empty query stays in use, because every string includes the empty string.
  const wanted = query.trim().toLowerCase()
  // The line break between the fields keeps a query from matching the end of one and the start of
  // the next.
  return entries.filter(
    (entry) =>
      (filter === ALL_MEMORIES || filter === filterIdOf(entry)) &&
      [entry.summary, entry.body, labelOf(entry)].join('\n').toLowerCase().includes(wanted),
  )
}

/** The fields of a memory that the editor submits. */
export type EditedMemory = Pick<MemoryEntry, 'summary' | 'pinned' | 'scope' | 'projectId'>

/**
 * A missing project id becomes null, so two versions without a project compare as equal.
 */
export const editedPart = ({ summary, pinned, scope, projectId }: MemoryEntry): EditedMemory => ({
  summary,
  pinned,
  scope,
  projectId: projectId ?? null,
})

/** Returns the memory to save. Keeps the stored body if it contains more than the summary. */
export function toSavedMemory(edited: EditedMemory, entry: MemoryEntry | undefined) {
  const { summary, scope } = edited
  // A global memory is saved without a project, even if the edit still carries an id.
  const projectId = scope === 'project' ? edited.projectId : null
  // A new memory has no longer text yet, so its body starts as a copy of the summary.
  if (!entry)
    return {
      scope,
      ...(projectId && { projectId }),
      category: scope === 'project' ? 'project' : 'user',
      summary,
      body: summary,
      polarity: 'positive',
      pinned: edited.pinned,
    }
  // The body follows the summary only if both were equal before. With summary and body "Short",
  // the edit "New" changes both, while a body "Long" is kept. Copying the fields one by one leaves
  // lockedByUser and updatedAt out of the command.
  const { id, body, category, polarity, quote } = entry
  return {
    id,
    scope,
    projectId,
    category,
    summary,
    body: body === entry.summary ? summary : body,
    polarity,
    pinned: edited.pinned,
    ...(quote !== undefined && { quote }),
  }
}
