import { createSharedAnswers } from '../../../frame/util/sharedAnswers.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'

type LinkMetadata = { title: string | null; description: string | null }

/**
 * How long an address must stay the same before it is requested. An address that is still being written
 * changes faster.
 */
const STILL_MS = 300
const shared = createSharedAnswers<LinkMetadata>({ freshMs: Infinity })

/** Returns the title and description of a web page. Loads nothing without an address. */
export function useLinkMetadata(url: string | undefined): LinkMetadata | undefined {
  return useLoaded(url || undefined, () => fetchLinkMetadata(url!), { delayMs: STILL_MS, shared }).value
}

const fetchLinkMetadata = (url: string): Promise<LinkMetadata> =>
  callHost('resolveLinkMetadata', { url }).catch(() => ({ title: null, description: null }))
