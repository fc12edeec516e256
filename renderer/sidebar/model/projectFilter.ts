import type { ProjectGrouping } from '../../projects/groups/buildProjectGroups.ts'

/**
 * Returns the projects that the user's filter selects, including their copies on other machines. Undefined if
 * the filter has no effect, because it selects all listed projects or none of them.
 */
export function resolveProjectFilter(
  stored: readonly string[] | null,
  listedIds: ReadonlySet<string>,
  { groupByProjectId }: ProjectGrouping,
): ReadonlySet<string> | undefined {
  const ids = (stored ?? [])
    .filter((id) => listedIds.has(id))
    .flatMap((id) => groupByProjectId.get(id)?.members.map((member) => member.id) ?? id)
  const filter = new Set(ids.filter((id) => listedIds.has(id)))
  return filter.size > 0 && filter.size < listedIds.size ? filter : undefined
}

/**
 * Returns the filter to store after the user has toggled a project, including its copies on other machines.
 */
export function toggleInFilter(
  filter: ReadonlySet<string> | undefined,
  listedIds: ReadonlySet<string>,
  memberIds: readonly string[],
): string[] | null {
  const chosen = [...(filter ?? listedIds)]
  const others = chosen.filter((id) => !memberIds.includes(id))
  const next = others.length < chosen.length ? others : [...chosen, ...memberIds]
  return next.length === 0 || [...listedIds].every((id) => next.includes(id)) ? null : next
}
