import type { ProjectGrouping } from '../../projects/groups/buildProjectGroups.ts'

/** The filter in force: whole groups, of listed projects only. None where it would let none or all through. */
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

/** What to store after a press on one project, with all its machines. */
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
