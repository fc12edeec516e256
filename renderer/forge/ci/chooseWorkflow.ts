import type { ActionsWorkflow } from '../../contracts/records/git/actionsRun.ts'

const byName = (a: ActionsWorkflow, b: ActionsWorkflow) => a.name.localeCompare(b.name)

/**
 * Returns the workflow to select at first: the first pinned one by name, otherwise the first one that the
 * forge lists.
 */
export function chooseWorkflow(
  workflows: readonly ActionsWorkflow[],
  pinned: readonly number[],
): ActionsWorkflow | undefined {
  return workflows.filter(({ id }) => pinned.includes(id)).toSorted(byName)[0] ?? workflows[0]
}

export function sortWorkflows(
  workflows: readonly ActionsWorkflow[],
  pinned: readonly number[],
): ActionsWorkflow[] {
  const rank = ({ id }: ActionsWorkflow) => (pinned.includes(id) ? 0 : 1)
  return workflows.toSorted((a, b) => rank(a) - rank(b) || byName(a, b))
}
