import { useEffect } from 'react'
import { startGitRefresh } from './startGitRefresh.ts'

/**
 * Keeps the git state of all projects up to date, or only that of the given project. Mounted once per window.
 */
export function useGitRefresh(enabled: boolean, projectId?: string): void {
  useEffect(() => (enabled ? startGitRefresh(projectId) : undefined), [enabled, projectId])
}
