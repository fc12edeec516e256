import { useEffect } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  finalizeThreadFileCheckpoint,
  loadThreadFileCheckpoints,
} from '../../threads/actions/messages/threadFileCheckpoints.ts'
import { selectTurnsToFinalize } from '../../timeline/revert/checkpointItems.ts'

const finalizing = new Set<string>()

/**
 * Loads the checkpoints of a thread (saved states of its files), and saves another one after each completed
 * turn.
 */
export function useTurnCheckpoints(threadId: string, projectLocation: ProjectLocation | undefined): void {
  const turns = useAppStore((state) => state.runtimeCompletedTurnsByThread[threadId])
  const checkpoints = useAppStore((state) => state.fileCheckpointsByThread[threadId])

  // Load the checkpoints again after each turn, because another window may have sent the turn's prompt.
  const turnCount = turns?.length
  useEffect(() => {
    if (projectLocation) void loadThreadFileCheckpoints({ threadId, projectLocation })
  }, [threadId, projectLocation, turnCount])

  useEffect(() => {
    if (!projectLocation || !turns || !checkpoints) return
    for (const turn of selectTurnsToFinalize(useAppStore.getState(), threadId)) {
      const key = `${threadId} ${turn.checkpointItemId}`
      if (finalizing.has(key)) continue
      finalizing.add(key)
      void finalizeThreadFileCheckpoint({ threadId, projectLocation, ...turn }).then(() =>
        finalizing.delete(key),
      )
    }
  }, [threadId, projectLocation, turns, checkpoints])
}
