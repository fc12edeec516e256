import { useEffect, useState } from 'react'
import type { ThreadPromptIndex } from '../../../contracts/records/threads/historyPages.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import {
  getCachedThreadPromptIndex,
  isThreadPromptIndexStale,
  loadThreadPromptIndex,
} from '../../../runtime/history/threadPromptIndex.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { getThread, threadsById } from '../../../state/selectors/records.ts'
import { whenHostCanKnowThread } from '../../../state/threads/hostThreadCreation.ts'

const RETRY_DELAYS_MS = [1000, 3000, 10_000]

/** The texts and places of all prompts of a thread. Nothing while it loads, null when there is none. */
export function useThreadPromptIndex(
  threadId: string,
  isEnabled: boolean,
): ThreadPromptIndex | null | undefined {
  const owner = useAppStore((state) => threadsById(state.threads).get(threadId)?.remoteServerId ?? '')
  const key = `${owner} ${threadId}`
  const cached = getCachedThreadPromptIndex<ThreadPromptIndex>(threadId, owner)
  const needsLoad = isEnabled && (!cached || isThreadPromptIndexStale(threadId, owner))
  const [answer, setAnswer] = useState<{ key: string; index: ThreadPromptIndex | null }>()

  useEffect(() => {
    if (!needsLoad) return undefined
    let isWanted = true
    let timer: ReturnType<typeof setTimeout> | undefined
    async function attempt([delay, ...later]: number[]): Promise<void> {
      const index = await loadThreadPromptIndex(
        threadId,
        owner,
        () => readIndex(threadId),
        () => isWanted,
      ).catch(() => null)
      if (!isWanted) return
      if (index || delay === undefined) setAnswer({ key, index })
      else timer = setTimeout(() => void attempt(later), delay)
    }
    void attempt(RETRY_DELAYS_MS)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [threadId, owner, key, needsLoad])

  return cached ?? (answer?.key === key ? answer.index : undefined)
}

async function readIndex(threadId: string): Promise<ThreadPromptIndex | undefined> {
  await whenHostCanKnowThread(threadId)
  const thread = getThread(threadId)
  const adapter = thread && hostAdapterFor(thread)
  return adapter?.withClient((client) => client.threadPromptIndex(adapter.hostId))
}
