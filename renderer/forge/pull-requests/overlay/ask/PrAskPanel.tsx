/*
 * Shows the conversation about a pull request in one of two states. Before there is a thread, or
 * after an error, a hint, a loader or the error appears above a composer that sends the draft
 * through the session. Once the session has a thread and no error, a full thread pane takes over.
 * The draft, the thread and the error belong to the session, so they outlive this panel when it
 * closes; the composer itself holds only whether it is sending.
 */
import { MessageCircleQuestion, SquareArrowOutUpRight, X } from 'lucide-react'
import { Suspense, use, useEffect, useRef, useState } from 'react'
import { ThreadComposer } from '../../../../composer/controls/ThreadComposer.tsx'
import { Button } from '../../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../../../frame/controls/EmptyState.tsx'
import { FormError } from '../../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { DeferredThreadPaneContainer } from '../../../../shell/deferred/deferredFeatures.ts'
import { t } from '../../../../frame/text/t.ts'
import { PanelMotionContext } from '../../../../shell/chrome/panelContexts.ts'
import { StaticDndProvider } from '../../../../shell/drag/StaticDndProvider.tsx'
import { trackReadingOutsidePanes } from '../../../../shell/effects/trackReadingOutsidePanes.ts'
import { useKeyboardAvoidance } from '../../../../shell/phone/useKeyboardAvoidance.ts'
import { useKeyboardOffset } from '../../../../shell/phone/useKeyboardOffset.ts'
import { useAppStore } from '../../../../state/app/store.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import type { PrAskSession } from './askSession.ts'

type Props = { prNumber: number; session: PrAskSession; variant?: 'panel' | 'page' }

/** A conversation with an agent about the pull request. On a phone, it covers the pull request. */
export function PrAskPanel({ prNumber, session, variant = 'panel' }: Props) {
  const { threadId, error, starting } = session
  // An error takes precedence over a thread that already exists: treating the id as absent brings
  // back the message, the retry button and the question field.
  const conversationId = error ? undefined : threadId
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // After the first question, the conversation replaces the question's text field. If that field had the
    // focus, move the focus to the conversation's composer.
    const isUnclaimed = document.activeElement === document.body
    // When the focused element is removed, `body` becomes the active element. Any other active
    // element means that the user has gone on to something else, so the focus stays there.
    if (conversationId && isUnclaimed) useAppStore.getState().requestComposerFocus(conversationId)
  }, [conversationId])
  useEffect(() => {
    // Don't mark the agent's answers as read while something covers the conversation, such as the settings or
    // a CI run.
    const isInSight = () => !panel.current?.closest('[data-covered]')
    // The returned value is the effect's cleanup, so it runs when the thread changes or the panel
    // unmounts. `isInSight` looks at the page when it is called, and so notices a cover that
    // appears later.
    return conversationId ? trackReadingOutsidePanes(conversationId, isInSight) : undefined
  }, [conversationId])
  return (
    <div ref={panel} data-pr-ask-chat="" className="flex size-full min-h-0 flex-col bg-content">
      {variant === 'panel' && <PrAskPanelHeader prNumber={prNumber} session={session} />}
      {conversationId ? (
        <div className="min-h-0 flex-1">
          <StaticDndProvider>
            <Suspense fallback={<CenteredLoader />}>
              <DeferredThreadPaneContainer threadId={conversationId} paneCount={1} chatOnly />
            </Suspense>
          </StaticDndProvider>
        </div>
      ) : (
        <>
          <div className="grid min-h-0 flex-1 place-items-center overflow-y-auto p-4">
            {error ? (
              <div className="flex flex-col items-center gap-3">
                <FormError text={error.message} />
                <Button variant="secondary" isDisabled={starting} onPress={session.retry}>
                  {t('Try again')}
                </Button>
              </div>
            ) : starting ? (
              <CenteredLoader size="sm" />
            ) : (
              <EmptyState
                icon={MessageCircleQuestion}
                title={t('Ask about this pull request')}
                description={t(
                  "An agent reads the changes and answers your questions. It doesn't change anything.",
                )}
              />
            )}
          </div>
          <PrAskComposer session={session} isPage={variant === 'page'} />
        </>
      )}
    </div>
  )
}

const panelTitle = (prNumber: number) => t('Ask about #{number}', { number: String(prNumber) })

function PrAskPanelHeader({ prNumber, session }: Omit<Props, 'variant'>) {
  return (
    <header className="flex h-toolbar shrink-0 items-center gap-1 border-b border-border ps-3 pe-2">
      <h2 className="min-w-0 flex-1 truncate text-sm font-medium">{panelTitle(prNumber)}</h2>
      <PrAskTopBarButton session={session} />
      <IconButton label={t('Close')} onPress={() => session.setOpen(false)}>
        <X />
      </IconButton>
    </header>
  )
}

function PrAskComposer({ session, isPage }: { session: PrAskSession; isPage: boolean }) {
  // The hook runs in both variants, as hooks must be called in the same order on every render, but
  // its props are applied only on a page.
  const avoidance = useKeyboardAvoidance()
  const { readOnly } = usePrScope()
  const [isSending, setSending] = useState(false)
  const { draft, starting, busy } = session
  // `submit` continues after an await with the `draft` of the render in which it started. This
  // ref, updated after every render, gives it the text as it is by then.
  const draftNow = useRef(draft)
  useEffect(() => {
    draftNow.current = draft
  })
  // A status blocks sending as well as informing. After a failed start, the way on is therefore
  // the retry button, not this field.
  const status = statusOf(session, readOnly)
  const place = useRef<HTMLDivElement>(null)
  // Wait until the panel has opened before focusing its text field.
  const isMoving = use(PanelMotionContext)
  // Runs again when the panel stops moving. On a page it leaves the focus alone, because focusing
  // a text field there would bring up the phone's keyboard unasked.
  useEffect(() => {
    if (!isPage && !isMoving) place.current?.querySelector('textarea')?.focus()
  }, [isPage, isMoving])

  async function submit(): Promise<void> {
    const question = draft.trim()
    if (status || isSending || starting || busy || !question) return
    setSending(true)
    // `finally` clears the flag even if sending throws; the next step is then skipped and the
    // draft stays. After sending "Why?", a field that holds "Why? " is emptied, while "Why? And
    // how?" is kept.
    const isSent = await session.send(question).finally(() => setSending(false))
    // Keep a text that was changed while sending: it is the next question.
    if (isSent && draftNow.current.trim() === question) session.setDraft('')
  }

  return (
    <div ref={place} data-pr-ask-composer="" className="shrink-0" {...(isPage && avoidance)}>
      <div className="p-3">
        {status && (
          <p role="status" className="px-1 pb-2 text-xs text-muted">
            {status}
          </p>
        )}
        <ThreadComposer
          variant="active"
          controls={[]}
          prompt={draft}
          placeholder={t('What do you want to know?')}
          onPromptChange={session.setDraft}
          submitLabel={t('Ask')}
          submitDisabled={Boolean(status) || isSending || starting || busy || !draft.trim()}
          onSubmit={() => void submit()}
        />
      </div>
    </div>
  )
}

/**
 * The first matching reason is shown, so a missing agent hides the read-only note, and both hide
 * an error. An uncertain error has its own text, because trying again could start a second agent.
 */
function statusOf({ available, error }: PrAskSession, readOnly: boolean): string | undefined {
  if (!available) return t('No agent is available at the moment.')
  if (readOnly) return t('You can ask about the pull request once it is up to date.')
  if (error?.uncertain) return t('The agent may have started. Check your threads before you try again.')
  return error && t("The agent didn't start.")
}

/**
 * The button over the pull request that opens the conversation. Content that scrolls leaves room for it
 * (`pb-20`). Hidden above a tablet's keyboard, where it would cover the comment field.
 */
export function PrAskFloatingButton({ session }: { session: PrAskSession }) {
  const { liftOffset } = useKeyboardOffset()
  // A positive `liftOffset` counts as an open keyboard. The button unmounts instead of moving up,
  // and returns once the offset is zero again.
  if (!session.available || session.open || liftOffset > 0) return null
  return (
    <IconButton
      size="lg"
      label={t('Ask about this pull request')}
      tooltipPlacement="left"
      className="quorvane-floating-chrome absolute end-5 bottom-5 z-5 rounded-full"
      onPress={() => session.setOpen(true)}
    >
      <MessageCircleQuestion />
    </IconButton>
  )
}

/**
 * Stays visible but disabled until the session has a thread to open. Exported because on a phone
 * it goes into the page's header, as the panel's own header isn't rendered there.
 */
export const PrAskTopBarButton = ({ session }: { session: PrAskSession }) => (
  <IconButton
    label={t('Open as a thread')}
    isDisabled={!session.openAsThread}
    onPress={() => session.openAsThread?.()}
  >
    <SquareArrowOutUpRight />
  </IconButton>
)
