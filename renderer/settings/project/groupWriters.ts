/*
 * Writes project settings to all synced copies of a project. The writers find the members of the
 * project's group and call the plain setter for each one that can be reached, then show one
 * warning that names the skipped machines. Changes to scripts are computed from each member's own
 * scripts, so that values which differ between machines survive. Removing an action also returns a
 * function that undoes it.
 */
import type {
  Project,
  ProjectAction,
  ProjectScripts,
  ProjectSearchSettings,
} from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { syncedProjectGroupMembers } from '../../projects/groups/groupOverrides.ts'
import { getProjectGroups } from '../../projects/groups/useProjectGroups.ts'
import { projectEnvironmentLabel } from '../../projects/machines/useProjectMachines.ts'
import { isProjectHostOffline } from '../../remote/servers/availability.ts'
import { getProject } from '../../state/selectors/records.ts'
import {
  setProjectIconRef,
  setProjectName,
  setProjectPluginOverride,
  setProjectPluginOverrides,
  setProjectScripts,
  setProjectSearchSettings,
  setProjectWorktreeBaseBranch,
} from '../../threads/actions/projects/projectSettings.ts'

/* These functions change a project on every machine with which it is synced. */

export function setGroupProjectName(projectId: string, name: string): void {
  // Members that already have the name are skipped, so they get no needless write.
  forEachSyncedProject(projectId, (member) => member.name !== name && setProjectName(member.id, name))
}

/** Sets the project's icon. An image file exists on one machine only, so it isn't synced. */
export function setGroupProjectIcon(projectId: string, icon: string | undefined): void {
  if (icon?.startsWith('file:')) return setProjectIconRef(projectId, icon)
  forEachSyncedProject(projectId, (member) => member.icon !== icon && setProjectIconRef(member.id, icon))
}

export function setGroupSearchSettings(projectId: string, settings: ProjectSearchSettings | undefined): void {
  forEachSyncedProject(projectId, ({ id }) => setProjectSearchSettings(id, settings))
}

export function setGroupPluginOverrides(projectId: string, overrides: Record<string, boolean>): void {
  forEachSyncedProject(projectId, ({ id }) => setProjectPluginOverrides(id, overrides))
}

/** Null removes the override, so that the plugin's general setting applies again. */
export function setGroupPluginOverride(projectId: string, plugin: string, isOn: boolean | null): void {
  forEachSyncedProject(projectId, ({ id }) => setProjectPluginOverride(id, plugin, isOn))
}

export function setGroupWorktreeBaseBranch(projectId: string, branch: string | undefined): void {
  forEachSyncedProject(projectId, ({ id }) => setProjectWorktreeBaseBranch(id, branch))
}

export function setGroupWorktreeCopyPatterns(projectId: string, patterns: string[] | undefined): void {
  // The old list is taken out first, so that undefined removes the key instead of storing it
  // without a value.
  updateGroupProjectScripts(projectId, ({ worktreeCopyPatterns: _old, ...scripts }) => ({
    ...scripts,
    ...(patterns && { worktreeCopyPatterns: patterns }),
  }))
}

/**
 * Gives every reachable machine the same list, whereas changeGroupProjectAction edits the list
 * that each machine already has.
 */
export function setGroupProjectActions(projectId: string, actions: ProjectAction[]): void {
  updateGroupProjectScripts(projectId, (scripts) => ({ ...scripts, actions }))
}

export type ProjectActionChange =
  | { kind: 'add'; action: ProjectAction }
  | { kind: 'remove'; actionId: string }
  | { kind: 'update'; actionId: string; patch: { name?: string; command?: string; icon?: string } }

export function changeGroupProjectAction(projectId: string, change: ProjectActionChange): void {
  updateGroupProjectScripts(projectId, (scripts) => ({
    ...scripts,
    actions: applyActionChange(scripts.actions ?? [], change),
  }))
}

/**
 * Removes one of a project's saved commands. Returns a function that restores it on the machines that had it.
 */
export function removeGroupProjectAction(projectId: string, actionId: string): () => void {
  // Has to run before the removal, while the actions and their positions can still be read. A
  // member without the action gets index -1, finds nothing there and is dropped. Offline members
  // are recorded too.
  const removed = syncedProjectMembers(projectId).flatMap(({ id, scripts }) => {
    const at = scripts?.actions?.findIndex((action) => action.id === actionId) ?? -1
    const action = scripts?.actions?.[at]
    return action ? [{ id, at, action }] : []
  })
  changeGroupProjectAction(projectId, { kind: 'remove', actionId })
  return () => {
    for (const { id, at, action } of removed) {
      // Reads the scripts again, so that edits made since the removal are kept. If the id is
      // present, as on a machine that the removal skipped, nothing is written. Otherwise the
      // action returns to its old index: "b" from "a, b, c" goes back to index 1, and "a, c, d"
      // becomes "a, b, c, d". An index past the end appends it.
      const { scripts } = getProject(id) ?? {}
      const actions = scripts?.actions ?? []
      if (scripts && !actions.some((other) => other.id === actionId))
        setProjectScripts(id, { ...scripts, actions: actions.toSpliced(at, 0, action) })
    }
  }
}

/**
 * Returns a new list and leaves the given one alone. Removing or updating an id that isn't in the
 * list changes nothing, so machines without the action stay without it.
 */
function applyActionChange(actions: ProjectAction[], change: ProjectActionChange): ProjectAction[] {
  if (change.kind === 'remove') return actions.filter(({ id }) => id !== change.actionId)
  if (change.kind === 'update')
    return actions.map((action) => (action.id === change.actionId ? { ...action, ...change.patch } : action))
  // Adding an action whose id already exists replaces it in place, so that no id occurs twice.
  const at = actions.findIndex(({ id }) => id === change.action.id)
  return at < 0 ? [...actions, change.action] : actions.with(at, change.action)
}

/**
 * Changes the project's scripts on each machine separately, because its setup and cleanup commands may differ
 * there.
 */
function updateGroupProjectScripts(
  projectId: string,
  change: (scripts: ProjectScripts) => ProjectScripts,
): void {
  forEachSyncedProject(projectId, ({ id, scripts = { actions: [] } }) =>
    setProjectScripts(id, change(scripts)),
  )
}

/**
 * The project with the given id is written even if its host is offline; only the other members are
 * checked. Labels are collected in a set, so that a machine is named once.
 */
function forEachSyncedProject(projectId: string, write: (member: Project) => unknown): void {
  const skipped = new Set<string>()
  for (const member of syncedProjectMembers(projectId)) {
    if (member.id !== projectId && isProjectHostOffline(member)) skipped.add(projectEnvironmentLabel(member))
    else write(member)
  }
  if (skipped.size > 0) warnSkippedMachines([...skipped].join(', '))
}

/**
 * A project without a group counts as its own only member. An unknown id gives an empty list, so
 * the writers do nothing.
 */
function syncedProjectMembers(projectId: string): Project[] {
  const group = getProjectGroups().groupByProjectId.get(projectId)
  if (group) return syncedProjectGroupMembers(group, projectId)
  const project = getProject(projectId)
  return project ? [project] : []
}

const QUIET_MS = 5000
let lastWarning: { names: string; at: number } | undefined

/** Typing causes many writes, so show the same warning only once. */
function warnSkippedMachines(names: string): void {
  const at = Date.now()
  // The time is renewed on every call, even without a toast, so steady typing stays quiet: writes
  // at 0, 4 and 8 seconds warn once. A pause of 5 seconds or a different set of names warns again.
  if (lastWarning?.names !== names || at - lastWarning.at >= QUIET_MS)
    toast.warning(t("This change didn't reach {names}. Apply it there once the machine is back.", { names }))
  lastWarning = { names, at }
}
