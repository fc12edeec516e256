/*
 * Holds the list of projects and the actions that change it. Changes to a single field go through
 * `setField`, which replaces that project's object and the array but leaves the other projects'
 * objects as they are, so consumers can compare by reference. Location keys decide whether a
 * folder is taken, both when a project is added and when it moves. Deleting and disabling also
 * change threads, drafts or the view, and do so in the same store update as the project. Ids,
 * time, path rules and draft storage come from `env`.
 */
import { type ProjectLocation, projectLocationsEqual } from '../../contracts/records/projects/location.ts'
import {
  HOME_PROJECT_ID,
  isHomeProject,
  type ForgeAccount,
  type Project,
  type ProjectScripts,
  type ProjectSearchSettings,
  type ProjectWorktreeLocation,
} from '../../contracts/records/projects/project.ts'
import type { DraftSelection } from '../../contracts/records/threads/threadConfig.ts'
import { t } from '../../frame/text/t.ts'
import type { PendingEdits } from '../app/pendingEdits.ts'
import { type Slice, unchanged } from '../app/slice.ts'
import { draftConfigsEqual } from './draftConfigsEqual.ts'
import { defaultProjectName, projectLocationConflicts, projectLocationKey } from './projectLocationKey.ts'
import { hideProject, projectThreadIds, removeProject } from './removeProject.ts'
import { type Placement, reorderIds } from './reorderIds.ts'

/**
 * `created` is false if the folder already had a project, even if that project was renamed or
 * moved to another workspace by the call.
 */
export type AddedProject = { project: Project; created: boolean }

export type ProjectsSlice = {
  /** In the order chosen by the user. */
  projects: Project[]
  /** The user's changes to projects that their hosts haven't confirmed yet. */
  pendingEditsByProjectId: Record<string, PendingEdits<Project>>
  /**
   * Adds a project. If the folder already has one, applies the given name and workspace to that project, and
   * returns it.
   */
  addProjectWithResult: (location: ProjectLocation, name?: string, workspaceId?: string) => AddedProject
  addProject: (location: ProjectLocation, name?: string, workspaceId?: string) => Project
  /**
   * Adds the home project at the front of the list, or brings the existing one up to date if its
   * name, location or disabled flag differs.
   */
  ensureHomeProject: (location: ProjectLocation) => Project
  /**
   * `alreadyHidden`: clean up even if the project is no longer in the list. `keepsDrafts`: keep its unsent
   * drafts in this browser, in case the project comes back.
   */
  deleteProject: (projectId: string, options?: { alreadyHidden?: boolean; keepsDrafts?: boolean }) => void
  /**
   * Does nothing if the new config agrees with the held one in the settings that are kept as
   * defaults.
   */
  updateProjectDraftConfig: (projectId: string, config: DraftSelection) => void
  updateProjectScripts: (projectId: string, scripts: ProjectScripts) => void
  updateProjectSearchSettings: (projectId: string, settings: ProjectSearchSettings | undefined) => void
  updateProjectWorktreeLocation: (projectId: string, location: ProjectWorktreeLocation | undefined) => void
  /**
   * An empty branch name removes the setting, just like undefined.
   */
  updateProjectWorktreeBaseBranch: (projectId: string, branch: string | undefined) => void
  updateProjectPinnedBranches: (projectId: string, branches: string[]) => void
  updateProjectPluginOverrides: (projectId: string, overrides: Record<string, boolean>) => void
  updateProjectGhAccount: (projectId: string, account: ForgeAccount | undefined) => void
  updateProjectMcpServers: (projectId: string, servers: NonNullable<Project['mcpServers']>) => void
  /** Throws when another project already has the location. */
  updateProjectLocation: (projectId: string, location: ProjectLocation) => void
  renameProject: (projectId: string, name: string) => void
  updateProjectIcon: (projectId: string, icon: string | undefined) => void
  setProjectWorkspace: (projectId: string, workspaceId: string | undefined) => void
  /**
   * Moves projects from one workspace to another. With undefined as the source, it takes those
   * that have no workspace. The home project is never moved.
   */
  refileProjects: (fromWorkspaceId: string | undefined, toWorkspaceId: string) => void
  setProjectDisabled: (projectId: string, disabled: boolean) => void
  reorderProjects: (movedId: string, targetId: string, placement: Placement) => void
}

export const createProjectsSlice: Slice<ProjectsSlice> = (set, get, env) => {
  // Reads the state at each call, so that it also finds projects added since the slice was
  // created.
  const findProject = (projectId: string) => get().projects.find(({ id }) => id === projectId)

  // Swaps the project in place, so its position in the user's order stays. The id must already be
  // in the list; otherwise nothing is inserted.
  function replaceProject(project: Project): Project {
    set(({ projects }) => ({ projects: projects.map((held) => (held.id === project.id ? project : held)) }))
    return project
  }

  /** An undefined value removes the field. */
  function setField<Field extends keyof Project>(
    id: string,
    field: Field,
    value: Project[Field] | undefined,
  ) {
    const project = findProject(id)
    // Compares by reference, so a new object with equal content still counts as a change. An
    // unknown id is ignored silently.
    if (!project || project[field] === value) return
    // Takes the key out instead of setting it to undefined, so that a removed setting leaves no
    // own property behind.
    const { [field]: _old, ...rest } = project
    replaceProject((value === undefined ? rest : { ...rest, [field]: value }) as Project)
  }

  return {
    projects: [],
    pendingEditsByProjectId: {},

    addProjectWithResult: (location, name = '', workspaceId) => {
      const { projects } = get()
      const options = env.pathCaseOptions()
      const key = projectLocationKey({ location }, options)
      // Uses the same key as the merging of duplicates, so `/Code/Shop` and `/code/shop` match
      // only where paths ignore case.
      const held = projects.find((project) => projectLocationKey(project, options) === key)
      const newName = name.trim()
      if (held) {
        // A blank name keeps the held one, and a missing or empty workspace id keeps the held
        // workspace. This call therefore can't take a project out of its workspace.
        const project = { ...held, name: newName || held.name, ...(workspaceId && { workspaceId }) }
        const isSame = project.name === held.name && project.workspaceId === held.workspaceId
        // Returns the held object itself if nothing differs, which also avoids a store update.
        return { project: isSame ? held : replaceProject(project), created: false }
      }
      const project: Project = {
        id: env.newId(),
        name: newName || defaultProjectName(location),
        location,
        ...(workspaceId && { workspaceId }),
        createdAt: new Date(env.now()).toISOString(),
      }
      set({ projects: [project, ...projects] })
      return { project, created: true }
    },
    addProject: (location, name, workspaceId) =>
      get().addProjectWithResult(location, name, workspaceId).project,

    ensureHomeProject: (location) => {
      const held = findProject(HOME_PROJECT_ID)
      // The home project is always stored as disabled. `ensureHomeProject` restores this flag if
      // it was cleared.
      const home = { id: HOME_PROJECT_ID, name: 'Home', location, disabled: true }
      if (!held) {
        const project = { ...home, createdAt: new Date(env.now()).toISOString() }
        set(({ projects }) => ({ projects: [project, ...projects] }))
        return project
      }
      const isCurrent =
        held.name === home.name && held.disabled && projectLocationsEqual(held.location, location)
      // Spreading over the held project keeps its creation date and its other settings.
      return isCurrent ? held : replaceProject({ ...held, ...home })
    },

    deleteProject: (projectId, { alreadyHidden = false, keepsDrafts = false } = {}) => {
      if (!findProject(projectId) && !alreadyHidden) return
      // With `keepsDrafts`, the draft storage isn't opened at all, and the optional calls below do
      // nothing.
      const drafts = keepsDrafts ? undefined : env.composerDrafts()
      // Must run before the state update at the end, because the thread ids are read from the
      // threads that it removes.
      for (const threadId of projectThreadIds(get(), projectId)) {
        env.setFollowUpQueue(threadId, null)
        env.notices.threadForgotten.send(threadId)
        drafts?.remove('thread', threadId, true)
      }
      drafts?.remove('project', projectId, true)
      // One update removes the project and everything that depends on it, so subscribers never see
      // its threads without it.
      set((state) => removeProject(state, projectId))
    },

    updateProjectDraftConfig: (projectId, config) => {
      // `setField` compares by reference and would store each new config object, even an equal
      // one. For an unknown project this comparison is false, and `setField` then ignores the id.
      if (!draftConfigsEqual(findProject(projectId)?.lastDraftConfig, config)) {
        setField(projectId, 'lastDraftConfig', config)
      }
    },
    updateProjectScripts: (projectId, scripts) => setField(projectId, 'scripts', scripts),
    updateProjectSearchSettings: (projectId, settings) => setField(projectId, 'searchSettings', settings),
    updateProjectWorktreeLocation: (projectId, location) => setField(projectId, 'worktreeLocation', location),
    updateProjectWorktreeBaseBranch: (projectId, branch) =>
      setField(projectId, 'worktreeBaseBranch', branch || undefined),
    // An empty list is stored as a missing field, so there is a single form for "none pinned".
    // Plugin overrides and MCP servers follow the same rule.
    updateProjectPinnedBranches: (projectId, branches) =>
      setField(projectId, 'pinnedBranches', branches.length > 0 ? branches : undefined),
    updateProjectPluginOverrides: (projectId, overrides) =>
      setField(projectId, 'pluginOverrides', Object.keys(overrides).length > 0 ? overrides : undefined),
    updateProjectGhAccount: (projectId, account) => setField(projectId, 'ghAccount', account),
    updateProjectMcpServers: (projectId, servers) =>
      setField(projectId, 'mcpServers', servers.length > 0 ? servers : undefined),
    updateProjectLocation: (projectId, location) => {
      // The project itself is left out of the comparison, so changing only the spelling of its own
      // path is allowed. The check must come before the write, since `setField` doesn't look for
      // conflicts.
      if (projectLocationConflicts(get().projects, projectId, location, env.pathCaseOptions())) {
        throw new Error(t('project.locationConflict'))
      }
      setField(projectId, 'location', location)
    },
    renameProject: (projectId, name) => setField(projectId, 'name', name),
    updateProjectIcon: (projectId, icon) => setField(projectId, 'icon', icon),
    setProjectWorkspace: (projectId, workspaceId) => setField(projectId, 'workspaceId', workspaceId),

    refileProjects: (from, to) => {
      const isMoving = (project: Project) => project.workspaceId === from && !isHomeProject(project)
      const { projects } = get()
      // Leaves early if no project would move, so that the array keeps its identity.
      if (from === to || !projects.some(isMoving)) return
      set({
        projects: projects.map((project) => (isMoving(project) ? { ...project, workspaceId: to } : project)),
      })
    },

    setProjectDisabled: (projectId, disabled) => {
      const project = findProject(projectId)
      // A missing flag counts as enabled, so enabling such a project changes nothing.
      if (!project || (project.disabled ?? false) === disabled) return
      // Enabling only removes the flag. It doesn't bring back panes or the view that disabling
      // closed.
      if (!disabled) return setField(projectId, 'disabled', undefined)
      // The flag and the view change together, so that no render shows a pane of a project that is
      // already disabled.
      set((state) => ({
        projects: state.projects.map((held) => (held.id === projectId ? { ...held, disabled } : held)),
        ...hideProject(state, projectId),
      }))
    },

    reorderProjects: (movedId, targetId, placement) => {
      set(({ projects }) => {
        const ids = projects.map(({ id }) => id)
        const order = reorderIds(ids, movedId, targetId, placement)
        // `reorderIds` returns the very same array if nothing moves, so a reference check is
        // enough to skip the update.
        if (order === ids) return unchanged
        const byId = new Map(projects.map((project) => [project.id, project]))
        // The lookup can be undefined for the type checker. The empty array then adds nothing,
        // which keeps the result a plain list of projects.
        return { projects: order.flatMap((id) => byId.get(id) ?? []) }
      })
    },
  }
}
