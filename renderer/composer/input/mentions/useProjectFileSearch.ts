import { useSearchConfig } from '../../../files/useSearchConfig.ts'
import { useEffect, useEffectEvent, useState } from 'react'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { callHost } from '../../../runtime/bridge.ts'
import type { FileMention } from './buildMentionResults.ts'

const TYPING_PAUSE_MS = 150
const LIMIT = 20
type Answer = { requestKey?: string; entries: readonly FileMention[] }
const NONE: Answer = { entries: [] }

/** Earlier results stay while a search is pending, so that the list doesn't flicker with each key. */
export function useProjectFileSearch(
  projectLocation: ProjectLocation | undefined,
  query: string,
  isActive: boolean,
  projectId?: string,
): { entries: readonly FileMention[]; isPending: boolean } {
  const searchConfig = useSearchConfig(projectLocation?.remoteServerId, projectId)
  const request =
    isActive && projectLocation ? { projectLocation, query, limit: LIMIT, searchConfig } : undefined
  const [answer, setAnswer] = useState(NONE)
  if (!request && answer !== NONE) setAnswer(NONE)

  // Hosts make the location anew with each render; only another content is another search.
  const requestKey = JSON.stringify(request)
  const readRequest = useEffectEvent(() => request)
  useEffect(() => {
    const wanted = readRequest()
    if (!wanted) return undefined
    let isCurrent = true
    const search = () =>
      void callHost('searchProjectFiles', wanted).then(
        ({ entries }) => isCurrent && setAnswer({ requestKey, entries }),
        () => isCurrent && setAnswer({ requestKey, entries: [] }),
      )
    const timer = setTimeout(search, wanted.query ? TYPING_PAUSE_MS : 0)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [requestKey])

  return {
    entries: answer.entries,
    isPending: request !== undefined && answer.requestKey !== requestKey,
  }
}
