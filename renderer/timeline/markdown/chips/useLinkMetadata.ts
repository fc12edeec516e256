import { useEffect, useMemo, useState } from 'react'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'

type LinkMetadata = { title: string | null; description: string | null }
type Entry = { answer: Promise<LinkMetadata>; settled?: LinkMetadata }

const MAX_ENTRIES = 100
/** An address that is still being written changes faster than this, and is not asked for. */
const STILL_MS = 300
const cache = new Map<string, Entry>()

/** What the page at a web address calls itself. Nothing is asked while there is no address. */
export function useLinkMetadata(url: string | undefined): LinkMetadata | undefined {
  const known = url === undefined ? undefined : cache.get(url)?.settled
  const [stillUrl, setStillUrl] = useState<string>()
  useEffect(() => {
    const timer = setTimeout(() => setStillUrl(url), STILL_MS)
    return () => clearTimeout(timer)
  }, [url])
  const load = useMemo(
    () => (url && url === stillUrl ? () => fetchLinkMetadata(url) : undefined),
    [url, stillUrl],
  )
  return useLoaded(load).value ?? known
}

function fetchLinkMetadata(url: string): Promise<LinkMetadata> {
  const known = cache.get(url)
  if (known) return known.answer
  const entry: Entry = {
    answer: callHost('resolveLinkMetadata', { url })
      .catch(() => ({ title: null, description: null }))
      .then((metadata) => (entry.settled = metadata)),
  }
  cache.set(url, entry)
  if (cache.size > MAX_ENTRIES) cache.delete(cache.keys().next().value!)
  return entry.answer
}
