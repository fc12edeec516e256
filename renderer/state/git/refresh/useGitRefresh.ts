import { useEffect } from 'react'
import { startGitRefresh } from './startGitRefresh.ts'

/** Keeps the git state of all projects current, or of one. A window mounts it once. */
export function useGitRefresh(enabled: boolean, projectId?: string): void {
  useEffect(() => (enabled ? startGitRefresh(projectId) : undefined), [enabled, projectId])
}
