import { forgetRuntimeHistoryScans } from './historyScans.ts'
import { forgetRuntimeHistoryState } from './runtimeHistoryState.ts'
import { forgetThreadRuntimeNotice } from './runtimeNotices.ts'
import { forgetThreadPromptIndex } from './threadPromptIndex.ts'
import { forgetViewedThread } from './viewedThreads.ts'

/**
 * Deletes what this window remembers about reading a thread's history. Call when the thread is removed from
 * this window for good.
 */
export function forgetClientThreadState(threadId: string): void {
  forgetRuntimeHistoryState(threadId)
  forgetRuntimeHistoryScans(threadId)
  forgetThreadPromptIndex(threadId)
  forgetThreadRuntimeNotice(threadId)
  forgetViewedThread(threadId)
}
