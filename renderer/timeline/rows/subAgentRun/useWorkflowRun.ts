import { useEffect } from 'react'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useWorkflowRunStore } from '../../../threads/workflows/useWorkflowRunStore.ts'

/**
 * Loads a workflow's run and keeps it up to date. Does nothing while one of the first three arguments is
 * missing.
 */
export function useWorkflowRun(
  itemId: string | null | undefined,
  manifestPath: string | null | undefined,
  location: ProjectLocation | null | undefined,
  transcriptDir?: string | null,
  withAgentChats = false,
) {
  useEffect(() => {
    if (!itemId || !manifestPath || !location) return undefined
    return useWorkflowRunStore
      .getState()
      .subscribe(itemId, manifestPath, location, transcriptDir ?? undefined, withAgentChats)
  }, [itemId, manifestPath, location, transcriptDir, withAgentChats])
  const entry = useWorkflowRunStore((state) => (itemId ? state.byItemId[itemId] : undefined))
  const loading = entry?.loading ?? Boolean(itemId && manifestPath && location)
  return { run: entry?.run ?? null, loading, error: entry?.error ?? null }
}
