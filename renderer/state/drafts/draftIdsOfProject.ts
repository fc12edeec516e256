/**
 * Returns the id of the quick composer's draft for a project. It has its own, because it would otherwise open
 * on the text that is half-written in the main window, and send both.
 */
export const quickDraftId = (projectId: string) => `quick:${projectId}`

/** Returns the ids of all drafts of a project, which are kept, moved and deleted together. */
export const draftIdsOfProject = (projectId: string) => [projectId, quickDraftId(projectId)]

/** Extends a map from old to new project ids to all of the projects' drafts. */
export const draftIdMap = (projectIds: ReadonlyMap<string, string>): ReadonlyMap<string, string> =>
  new Map(
    [...projectIds].flatMap(([from, to]) => {
      const targets = draftIdsOfProject(to)
      return draftIdsOfProject(from).map((id, index) => [id, targets[index]!] as const)
    }),
  )
