/*
 * Keeps the experiment candidates and the worktree choice of each project's draft in memory, with
 * a hook for components and a plain getter for other code.
 */
import { create } from 'zustand'
import { dropKey, setKey, withFields } from '../../state/app/recordKeys.ts'
import type { DraftWorktreeSelection } from '../../state/drafts/draftsSlice.ts'
import type { DraftExperimentCandidate } from '../experiment/useDraftExperiment.ts'

export type DraftChoices = {
  /** None outside experiment mode. */
  candidates?: readonly DraftExperimentCandidate[]
  worktree?: DraftWorktreeSelection
}

/**
 * One shared object, so the hook returns the same reference whenever a project has no choices. A
 * new object each time would look like a change to the store's subscribers.
 */
const none: DraftChoices = {}

/** By project. They stay while the user looks at something else, as the draft's text does. */
const useChoicesStore = create<Record<string, DraftChoices>>()(() => ({}))

export const useDraftChoices = (projectId: string | undefined): DraftChoices =>
  useChoicesStore((all) => (projectId === undefined ? undefined : all[projectId]) ?? none)

export const draftChoices = (projectId: string): DraftChoices => useChoicesStore.getState()[projectId] ?? none

export function setDraftChoices(
  projectId: string,
  choices: { [Key in keyof DraftChoices]: DraftChoices[Key] | undefined },
): void {
  useChoicesStore.setState((all) => setKey(all, projectId, withFields(all[projectId] ?? none, choices)), true)
}

export function forgetDraftChoices(projectId: string): void {
  // `true` replaces the whole record. Merging would keep the entry that was just dropped.
  useChoicesStore.setState((all) => dropKey(all, projectId), true)
}
