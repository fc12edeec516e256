/*
 * Searches the project through the host and lists the matching entries. Each change of the query,
 * location or search settings leads to a new search with a short delay, and its outcome is shown
 * as an error, a waiting row, an empty message or the results. If the parent asks for it, the
 * first result is opened without a click.
 */
import { useEffect, useEffectEvent } from 'react'
import type { ProjectTreeEntry } from '../../contracts/records/projects/projectFile.ts'
import { t } from '../../frame/text/t.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { useSearchConfig } from '../useSearchConfig.ts'
import { ProjectTreeSearchRow, TreeLoadingRow } from './ProjectTreeRows.tsx'

const TYPING_PAUSE_MS = 120
const MAX_RESULTS = 50

type Props = {
  root: FilesRootContext
  query: string
  /** Whether to open the first result as soon as it is known. */
  opensFirst: boolean
  onOpen: (entry: ProjectTreeEntry) => void
}

export function ProjectTreeSearchResults({ root, query, opensFirst, onOpen }: Props) {
  const { projectLocation, remoteServerId, projectId } = root
  const searchConfig = useSearchConfig(remoteServerId, projectId)
  const { value: entries, error } = useLoaded(
    [projectLocation, query, searchConfig],
    async () => {
      // Recorded when the search runs and not while the user is typing, so the store holds the
      // query that was sent, without outer spaces.
      useProjectTreeStore.getState().setCommittedSearchQuery(query.trim())
      return (
        await callHost('searchProjectTree', { projectLocation, query, limit: MAX_RESULTS, searchConfig })
      ).entries
    },
    { delayMs: TYPING_PAUSE_MS },
  )
  // The parent removes this component when the query becomes blank, so the stored query is cleared
  // on unmount.
  useEffect(() => () => useProjectTreeStore.getState().setCommittedSearchQuery(''), [])
  // Stays undefined until both the request to open and a result exist, so Enter may come before
  // the answer.
  const first = opensFirst ? entries?.[0] : undefined
  // The parent passes a new function on each render. As an effect event it isn't a dependency, so
  // a render alone doesn't open the file again.
  const open = useEffectEvent(onOpen)
  useEffect(() => {
    if (first) open(first)
  }, [first])

  if (error !== undefined)
    return (
      <p role="alert" className="p-2 text-sm wrap-anywhere text-danger">
        {translateErrorMessage(error)}
      </p>
    )
  if (!entries) return <TreeLoadingRow text={t('Searching…')} />
  if (entries.length === 0) {
    return (
      <p className="p-2 text-sm wrap-anywhere text-muted">
        {t('No files match “{query}”.', { query: query.trim() })}
      </p>
    )
  }
  return (
    <>
      {entries.map((entry) => (
        <ProjectTreeSearchRow key={entry.path} entry={entry} onOpen={() => onOpen(entry)} />
      ))}
      {entries.length === MAX_RESULTS && (
        <p className="p-2 text-xs text-muted">
          {t('The first {CATEGORY_RESULT_LIMIT} are shown. Type more to narrow them down.', {
            CATEGORY_RESULT_LIMIT: MAX_RESULTS,
          })}
        </p>
      )}
    </>
  )
}
