import { buildChatTranscript } from '../../threads/submissions/transcripts.ts'
import { t } from '../../frame/text/t.ts'
import { readRuntimeHistoryPage } from '../../runtime/history/readRuntimeHistoryPage.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'

const PAGE_SIZE = 500
const MAX_PAGES = 20

export class ExperimentResponseTooLargeError extends Error {
  override name = 'ExperimentResponseTooLargeError'
  readonly threadId: string

  constructor(threadId: string) {
    super(t("A candidate's response is too large to compare."))
    this.threadId = threadId
  }
}

/**
 * Returns the messages in the thread of an experiment's agent. If they are very long, the oldest ones are
 * left out. Throws if the thread has too many entries to load.
 */
export async function readCandidateResponse(threadId: string): Promise<string> {
  const items: RuntimeItem[] = []
  let beforePosition: number | undefined
  for (let pages = 0; pages < MAX_PAGES; pages += 1) {
    const page = await readRuntimeHistoryPage({
      threadId,
      limit: PAGE_SIZE,
      ...(beforePosition !== undefined && { beforePosition }),
    })
    items.unshift(...((page?.items ?? []) as RuntimeItem[]))
    beforePosition = page?.nextCursor ?? undefined
    if (beforePosition === undefined) return buildChatTranscript(items)
  }
  throw new ExperimentResponseTooLargeError(threadId)
}
