import { create } from 'zustand'
import { setOrDrop } from '../../state/app/recordKeys.ts'
import type { DraftExperimentCandidate } from './useDraftExperiment.ts'

type Candidates = readonly DraftExperimentCandidate[]

/** By project. They stay while the user looks at something else, as the draft's text does. */
const useCandidatesStore = create<Record<string, Candidates>>()(() => ({}))

/** None outside experiment mode. */
export const useDraftCandidates = (projectId: string | undefined): Candidates | undefined =>
  useCandidatesStore((candidates) => (projectId === undefined ? undefined : candidates[projectId]))

export const draftCandidates = (projectId: string): Candidates | undefined =>
  useCandidatesStore.getState()[projectId]

export function setDraftCandidates(projectId: string, candidates: Candidates | undefined): void {
  useCandidatesStore.setState((all) => setOrDrop(all, projectId, candidates), true)
}
