import { useEffect, useState } from 'react'
import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { callHostByKey } from '../../../remote/clients/callHostByKey.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'

type Listing = ProcedureResult<'listImportableSessions'>
export type SessionFilter = { agentKind?: string | undefined; cwd?: string | undefined; query: string }

const QUERY_DELAY_MS = 250
const NOTHING: Listing = { sessions: [], facets: { agentKinds: [], folders: [] }, truncated: false }

/** What a host found for a filter. The last answer stays while the next is on its way. */
export function useSessionListing(hostKey: string | undefined) {
  const [filter, setFilter] = useState<SessionFilter>({ query: '' })
  const [query, setQuery] = useState('')
  const [listing, setListing] = useState(NOTHING)
  const [ended, setEnded] = useState<{ key: string; outcome: 'listed' | 'failed' | 'unsupported' }>()
  const [attempt, setAttempt] = useState(0)
  const { agentKind, cwd } = filter
  const key = JSON.stringify([hostKey, agentKind, cwd, query, attempt])

  useEffect(() => {
    const timer = setTimeout(() => setQuery(filter.query.trim()), QUERY_DELAY_MS)
    return () => clearTimeout(timer)
  }, [filter.query])

  useEffect(() => {
    let isWanted = true
    const request = { ...(agentKind && { agentKind }), ...(cwd && { cwd }), ...(query && { query }) }
    callHostByKey(hostKey, 'listImportableSessions', request).then(
      (answer) => {
        if (!isWanted || answer.superseded) return
        const { agentKinds, folders } = answer.facets
        setListing(answer)
        setFilter((old) => ({
          ...old,
          agentKind: agentKinds.find((kind) => kind === old.agentKind),
          cwd: folders.find((folder) => folder === old.cwd),
        }))
        setEnded({ key, outcome: 'listed' })
      },
      (error: unknown) => {
        if (!isWanted) return
        const isUnsupported = error instanceof RemoteRequestError && error.status === 404
        if (!isUnsupported) showFailure(error)
        setEnded({ key, outcome: isUnsupported ? 'unsupported' : 'failed' })
      },
    )
    return () => void (isWanted = false)
  }, [key, hostKey, agentKind, cwd, query])

  return {
    ...listing,
    filter,
    setFilter,
    outcome: ended?.outcome,
    isStale: ended?.key !== key,
    retry: () => setAttempt(attempt + 1),
  }
}
