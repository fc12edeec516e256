import { useEffect, useState } from 'react'
import type { ProjectTreeEntry } from '../../contracts/records/projects/projectFile.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { useSearchConfig } from '../useSearchConfig.ts'
import { ProjectTreeSearchRow, TreeLoadingRow } from './ProjectTreeRows.tsx'

const TYPING_PAUSE_MS = 120
const MAX_RESULTS = 50

type Props = { root: FilesRootContext; query: string; onOpen: (entry: ProjectTreeEntry) => void }

export function ProjectTreeSearchResults({ root, query, onOpen }: Props) {
  const { projectLocation, remoteServerId, projectId } = root
  const searchConfig = useSearchConfig(remoteServerId, projectId)
  const [found, setFound] = useState<{ query: string; entries: ProjectTreeEntry[] }>()

  useEffect(() => {
    let isWanted = true
    const timer = setTimeout(async () => {
      useProjectTreeStore.getState().setCommittedSearchQuery(query.trim())
      const request = { projectLocation, query, limit: MAX_RESULTS, searchConfig }
      const answer = await callHost('searchProjectTree', request).catch(() => undefined)
      if (isWanted) setFound({ query, entries: answer?.entries ?? [] })
    }, TYPING_PAUSE_MS)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [projectLocation, query, searchConfig])
  useEffect(() => () => useProjectTreeStore.getState().setCommittedSearchQuery(''), [])

  if (found?.query !== query) return <TreeLoadingRow text={t('Searching…')} />
  if (found.entries.length === 0) {
    return (
      <p className="p-2 text-sm wrap-anywhere text-muted">
        {t('No file matches “{query}”.', { query: query.trim() })}
      </p>
    )
  }
  return found.entries.map((entry) => (
    <ProjectTreeSearchRow key={entry.path} entry={entry} onOpen={() => onOpen(entry)} />
  ))
}
