import { useState } from 'react'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { useAppStore } from '../../../state/app/store.ts'

type LastDraftConfig = Project['lastDraftConfig']

/**
 * Returns the project's defaults for new threads as they were when the component first rendered. Later
 * changes are ignored, because they must not change the options in an open draft.
 */
export function useProjectLastDraftConfig(projectId: string): LastDraftConfig {
  const [seen, setSeen] = useState<{ projectId: string; config: LastDraftConfig }>()
  const isSeen = seen?.projectId === projectId
  const project = useAppStore((state) =>
    isSeen ? undefined : state.projects.find(({ id }) => id === projectId),
  )
  if (isSeen) return seen.config
  if (project) setSeen({ projectId, config: project.lastDraftConfig })
  return project?.lastDraftConfig
}
