/*
 * Holds experiments in a record keyed by id and finds them by project, candidate thread or
 * worktree. The actions build on helpers that return the same record when nothing differs, and
 * `quiet` then drops the patch. The plain functions read the state once at the time of the call,
 * while useCandidateIndexes subscribes a component to changes.
 */
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import { quiet } from './quiet.ts'
import { dropKey, dropKeys, setKey } from './recordKeys.ts'

type Experiments = Readonly<Record<string, Experiment>>

export interface ExperimentsState {
  experiments: Experiments
  addExperiment: (experiment: Experiment) => void
  upsertExperiment: (experiment: Experiment) => void
  replaceExperiments: (experiments: Experiments) => void
  removeExperiment: (experimentId: string) => void
  removeProjectExperiments: (projectId: string) => void
  /** Moves experiments from duplicate projects to the project that is kept. */
  remapProjectIds: (ids: ReadonlyMap<string, string>) => void
  /** Drops the experiments of projects that aren't in `projectIds`. */
  reconcileExperiments: (projectIds: ReadonlySet<string>) => void
}

/** This client's copy of the experiments. */
export const useExperimentsStore = create<ExperimentsState>()(
  quiet((set) => {
    // Adding and updating are one operation: the experiment replaces the one with its id. Passing
    // the identical object changes nothing, but an equal copy counts as a change, because setKey
    // compares by identity.
    const put = (experiment: Experiment) =>
      set(({ experiments }) => ({ experiments: setKey(experiments, experiment.id, experiment) }))
    const dropWhere = (isDropped: (experiment: Experiment) => boolean) =>
      set(({ experiments }) => {
        const dropped = Object.values(experiments).filter(isDropped)
        return {
          experiments: dropKeys(
            experiments,
            dropped.map(({ id }) => id),
          ),
        }
      })
    return {
      experiments: {},
      addExperiment: put,
      upsertExperiment: put,
      // The record is stored as given, so its keys must be the ids of its experiments; the other
      // actions find entries by id.
      replaceExperiments: (experiments) => set({ experiments }),
      removeExperiment: (id) => set(({ experiments }) => ({ experiments: dropKey(experiments, id) })),
      removeProjectExperiments: (id) => dropWhere(({ projectId }) => projectId === id),
      remapProjectIds: (ids) =>
        set(({ experiments }) => {
          // Each project id is looked up once. With a map of a to b and b to c, an experiment of a
          // ends in b, so the map must lead straight to the project that is kept.
          let next = experiments
          for (const experiment of Object.values(experiments)) {
            const projectId = ids.get(experiment.projectId)
            if (projectId) next = setKey(next, experiment.id, { ...experiment, projectId })
          }
          return { experiments: next }
        }),
      // An empty set drops every experiment, so the projects have to be known before this is
      // called.
      reconcileExperiments: (ids) => dropWhere(({ projectId }) => !ids.has(projectId)),
    }
  }),
)

/** Maps the thread of each candidate to its position in its experiment. Covers all projects by default. */
export function useCandidateIndexes(projectId?: string): ReadonlyMap<string, number> {
  // The selector builds a new Map on each run. useShallow compares the entries and returns the
  // previous Map if they match, so other changes to experiments don't render the component again.
  return useExperimentsStore(
    useShallow(({ experiments }) => {
      const shown = Object.values(experiments).filter(
        (experiment) => !projectId || experiment.projectId === projectId,
      )
      // Candidates with the threads t1 and t2 give t1 → 0 and t2 → 1. A thread that occurs twice
      // keeps its last position.
      return new Map(
        shown.flatMap(({ candidates }) =>
          candidates.map(({ threadId }, index) => [threadId, index] as const),
        ),
      )
    }),
  )
}

export const listExperiments = () => Object.values(useExperimentsStore.getState().experiments)

export function getExperimentById(experimentId: string | null | undefined): Experiment | undefined {
  return experimentId ? useExperimentsStore.getState().experiments[experimentId] : undefined
}

export function findExperimentByCandidateThread(threadId: string): Experiment | undefined {
  return listExperiments().find(({ candidates }) =>
    candidates.some((candidate) => candidate.threadId === threadId),
  )
}

/** Returns the experiment in which a candidate has this worktree. */
export function findExperimentByWorktree(
  projectId: string,
  worktreePath: string | null | undefined,
): Experiment | undefined {
  // Without this check, an undefined path could match a candidate that has no path either.
  if (!worktreePath) return undefined
  return listExperiments().find(
    (experiment) =>
      experiment.projectId === projectId &&
      experiment.candidates.some(
        (candidate) => candidate.worktreePath === worktreePath && candidate.worktreeState !== 'removed',
      ),
  )
}
