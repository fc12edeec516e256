/*
 * Renders one notice for each stranded answer of a thread, with one button that moves its words to
 * the composer and one that throws them away. Both buttons drop the stored draft, which is found
 * by thread and request id. The composer is reached through its inbox store, not through a prop or
 * a callback.
 */
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { offerUndo } from '../../frame/toast/offerUndo.ts'
import { dropRequestDraft } from './formKit/useRequestDraft.ts'
import { useStrandedAnswers, type StrandedAnswer } from './strandedAnswers.ts'

/**
 * Offers answers that the user was writing for questions which have been closed since. Shown
 * above the composer.
 */
export function StrandedAnswerNotices({ threadId }: { threadId: string }) {
  return useStrandedAnswers(threadId).map(({ requestId, words }) => (
    <Notice key={requestId} threadId={threadId} requestId={requestId} words={words} />
  ))
}

function Notice({ threadId, requestId, words }: StrandedAnswer & { threadId: string }) {
  function restore() {
    // The words are queued for the composer before their draft is dropped, so that they are held
    // somewhere at each moment.
    useComposerInputInboxStore.getState().enqueue(threadId, [{ kind: 'text', content: words }])
    dropRequestDraft(threadId, requestId)
  }
  return (
    <div role="status" className="flex flex-wrap items-center gap-x-1 px-3 py-1 text-xs text-muted">
      <span className="min-w-0 flex-1">
        {t('The agent is no longer waiting for the answer you were writing.')}
      </span>
      <Button size="sm" variant="ghost" onPress={restore}>
        {t('Restore')}
      </Button>
      <Button
        size="sm"
        variant="ghost"
        onPress={() => offerUndo(t('The message was discarded.'), dropRequestDraft(threadId, requestId))}
      >
        {t('Discard')}
      </Button>
    </div>
  )
}
