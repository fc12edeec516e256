/*
 * Swaps the project list in the app store and carries over whatever refers to a project that
 * disappears in favour of another with the same folder. `absorbDuplicates` first works out a map
 * from old to new ids, and the later steps all rename by that map. Stored drafts are moved first,
 * then the app store changes in one update, and panels and experiments follow. A removed project
 * without a successor gets no entry in the map, so its threads keep their project id and the
 * caller has to deal with them.
 */
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import {
  type ProjectIdMap,
  remapGroupLayoutPaneIds,
  remapThreadProjectIds,
  remapViewProjectIds,
  renameRecordKeys,
} from '../../state/app/projectIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { currentPathCaseOptions } from '../../state/app/windowEnv.ts'
import { mergeComposerSeeds } from '../../state/drafts/composerSeed.ts'
import { type DraftContent, mergeDraftContent } from '../../state/drafts/draftContent.ts'
import { draftIdMap } from '../../state/drafts/draftIdsOfProject.ts'
import { remapDraftPaneId } from '../../state/drafts/draftPaneId.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { dedupeProjectsByLocation } from '../../state/projects/mergeProjects.ts'
import { projectLocationKey } from '../../state/projects/projectLocationKey.ts'
import { runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { useExperimentsStore } from '../../state/app/useExperimentsStore.ts'

/**
 * Replaces the list of projects in the store. If a removed project has the same folder as a remaining one,
 * its threads, drafts, panes and open panels are moved to that project.
 */
export function replaceProjectList(list: Project[], extraThreads: readonly Thread[] = []): void {
  // The former projects and drafts must be read before the update below, because they are matched
  // against the new list.
  const before = useAppStore.getState()
  const { kept, ids } = absorbDuplicates(list, before.projects)
  const draftIds = draftIdMap(ids)
  // If both projects have a draft, the two are merged instead of one replacing the other.
  const draftContents = renameRecordKeys(before.draftContents, draftIds, mergeDraftContent)
  moveStoredDrafts(before.draftContents, draftContents, draftIds)
  const knownThreadIds = new Set(before.threads.map(({ id }) => id))
  // Threads that the store already has are skipped, so an extra thread can't appear twice or
  // overwrite the held one. Added threads pass through the same renaming as the others.
  const added = extraThreads.filter(({ id }) => !knownThreadIds.has(id))

  // Marks the change as coming from a host, so that `watchRemoteProjectWorkspaces` doesn't take it
  // for a move by the user. One `setState` spares subscribers a state in which threads point to an
  // absorbed project.
  runAsHostOriginated(() => {
    useAppStore.setState((state) => ({
      projects: kept,
      threads: remapThreadProjectIds(added.length > 0 ? [...state.threads, ...added] : state.threads, ids),
      view: remapViewProjectIds(state.view, ids),
      focusedPaneId: state.focusedPaneId && remapDraftPaneId(state.focusedPaneId, ids),
      groupLayouts: remapGroupLayoutPaneIds(state.groupLayouts, ids),
      draftContents,
      pendingDraftWorktreeSelections: renameRecordKeys(state.pendingDraftWorktreeSelections, ids),
      pendingComposerSeeds: renameRecordKeys(state.pendingComposerSeeds, ids, mergeComposerSeeds),
      draftContentDiscardRequests: renameRecordKeys(state.draftContentDiscardRequests, ids),
    }))
    remapPanels(ids)
    const experiments = useExperimentsStore.getState()
    // Must precede `reconcileExperiments`, which receives only the ids of the remaining projects
    // and so wouldn't find an absorbed id among them.
    experiments.remapProjectIds(ids)
    experiments.reconcileExperiments(new Set(kept.map(({ id }) => id)))
  })
}

/**
 * Returns the remaining projects (`kept`). `ids` maps each removed project to the remaining one with the same
 * folder, if there is one.
 */
function absorbDuplicates(
  list: Project[],
  former: readonly Project[],
): { kept: Project[]; ids: ProjectIdMap } {
  const options = currentPathCaseOptions()
  const { projects: kept, duplicateIds } = dedupeProjectsByLocation(list, options)
  const keptIds = new Set(kept.map(({ id }) => id))
  const idByFolder = new Map(kept.map((project) => [projectLocationKey(project, options), project.id]))
  // Starts with the duplicates inside the new list. The loop adds projects that were in the store
  // but are not kept: if the store had `a` for a folder and the list has only `b` for it, `a` maps
  // to `b`.
  const ids = new Map(duplicateIds)
  for (const project of former) {
    const absorber = idByFolder.get(projectLocationKey(project, options))
    // A kept project must not be mapped, even if its folder changed. If `a` moves to another
    // folder and `b` now has the old one, the former row of `a` matches `b`, and without this
    // check the threads of `a` would go to `b`.
    if (absorber && !keptIds.has(project.id)) ids.set(project.id, absorber)
  }
  return { kept, ids }
}

/**
 * Moves drafts in storage from removed projects to the ones that replace them, so that a reload doesn't lose
 * them.
 */
function moveStoredDrafts(
  before: Record<string, DraftContent>,
  after: Record<string, DraftContent>,
  ids: ProjectIdMap,
): void {
  const drafts = getComposerDraftStore()
  for (const [from, to] of ids) {
    // `before` has the drafts under their old ids and `after` the merged ones. A pair without a
    // draft on either side has nothing to move.
    if (!before[from] || !after[to]) continue
    drafts?.transferIdentity('project', from, to)
    drafts?.save('project', to, after[to])
    // Comes last, after the merged draft has been saved under the new id.
    drafts?.remove('project', from, true)
  }
}

function remapPanels(ids: ProjectIdMap): void {
  // Returns the same object if its project wasn't absorbed, so that an unaffected panel sees no
  // change.
  const remap = <Context extends { projectId?: string | null }>(context: Context | null): Context | null => {
    const projectId = context?.projectId && ids.get(context.projectId)
    return context && projectId ? { ...context, projectId } : context
  }
  usePanelStore.setState((state) => ({
    projectSettingsId: ids.get(state.projectSettingsId ?? '') ?? state.projectSettingsId,
    gitReviewContext: remap(state.gitReviewContext),
    prReviewContext: remap(state.prReviewContext),
    githubActionsContext: remap(state.githubActionsContext),
    filesPanelContext: remap(state.filesPanelContext),
  }))
}
