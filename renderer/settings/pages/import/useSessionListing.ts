import { useRef, useState } from 'react'
import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHostByKey } from '../../../remote/clients/callHostByKey.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'

type Listing = ProcedureResult<'listImportableSessions'>
export type SessionFilter = { agentKind?: string | undefined; cwd?: string | undefined; query: string }

const QUERY_DELAY_MS = 250
const NOTHING: Listing = { sessions: [], facets: { agentKinds: [], folders: [] }, truncated: false }

/**
 * Lists the sessions on a host that match a filter. The last result stays visible while the next one loads.
 */
export function useSessionListing(hostKey: string | undefined) {
  const [filter, setFilter] = useState<SessionFilter>({ query: '' })
  const { agentKind, cwd } = filter
  const query = filter.query.trim()
  const request = { ...(agentKind && { agentKind }), ...(cwd && { cwd }), ...(query && { query }) }

  const isRetry = useRef(false)
  const { value, error, isLoading, reload } = useLoaded(
    [hostKey, request],
    async (signal) => {
      const fresh = isRetry.current
      isRetry.current = false
      const answer = await callHostByKey(hostKey, 'listImportableSessions', {
        ...request,
        ...(fresh && { fresh }),
      })
      // The host dropped this request for a newer one, so the empty answer doesn't mean that there are no
      // sessions.
      if (answer.superseded) return new Promise<never>(() => undefined)
      if (!signal.aborted) dropMissing(answer.facets)
      return answer
    },
    {
      delayMs: query ? QUERY_DELAY_MS : 0,
      keepsFormer: true,
      onFailure: (failure) => isUnsupported(failure) || showFailure(failure),
    },
  )

  /** Removes filters that the user can no longer select, because they would narrow the list invisibly. */
  function dropMissing({ agentKinds, folders }: Listing['facets']): void {
    setFilter((old) => ({
      ...old,
      agentKind: agentKinds.find((kind) => kind === old.agentKind),
      cwd: folders.find((folder) => folder === old.cwd),
    }))
  }

  return {
    ...(value ?? NOTHING),
    filter,
    setFilter,
    outcome: outcomeOf(value, error),
    isStale: isLoading,
    retry() {
      isRetry.current = true
      void reload()
    },
  }
}

function outcomeOf(value: Listing | undefined, error: unknown) {
  if (error !== undefined) return isUnsupported(error) ? 'unsupported' : 'failed'
  return value && 'listed'
}

const isUnsupported = (error: unknown) => error instanceof RemoteRequestError && error.status === 404
