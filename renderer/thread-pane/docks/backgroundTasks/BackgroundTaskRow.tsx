/*
 * Renders one background task as a row with a summary line, a stop button if the task offers that
 * action, and details that open on demand. The output is followed only while the row is expanded,
 * through a hook whose state and `retry` are passed on to the output view. Stopping has its own
 * small state, separate from the task's data. The placement changes how much the summary line
 * holds and what moves into the details.
 */
import {
  Activity,
  Bot,
  ChevronRight,
  CircleAlert,
  Eye,
  Square,
  SquareTerminal,
  Workflow,
  Wrench,
} from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import type { BackgroundTask } from '../../../contracts/records/threads/runtimeEvent.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { i18n } from '../../../frame/text/i18n.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { toOwnTime } from '../../../runtime/connections/hostClocks.ts'
import { cleanTerminalText } from '../../../state/conversation/projection/cleanTerminalText.ts'
import { useThread } from '../../../state/selectors/records.ts'
import { CodeBlock } from '../../../timeline/markdown/CodeBlock.tsx'
import { useStickToBottomBox } from '../../../timeline/scroll/useStickToBottomBox.ts'
import type { ThreadDockPlacement } from '../kit/dockContexts.tsx'
import { ThreadDockIconButton } from '../kit/ThreadDockIconButton.tsx'
import { ElapsedTimeLabel } from './ElapsedTimeLabel.tsx'
import { invokeTaskAction, type TaskAction, useBackgroundTaskOutput } from './useBackgroundTaskOutput.ts'

/**
 * Keyed by both task categories and task kinds, since the row looks up either one here. The labels
 * are translated when they are rendered.
 */
const DISPLAY_KINDS = {
  command: { Icon: SquareTerminal, label: msg('Command') },
  monitor: { Icon: Eye, label: msg('Monitor') },
  tool: { Icon: Wrench, label: msg('Tool') },
  agent: { Icon: Bot, label: msg('Agent') },
  workflow: { Icon: Workflow, label: msg('Workflow') },
  other: { Icon: Activity, label: msg('Task') },
}

type Props = { threadId: string; task: BackgroundTask; placement: ThreadDockPlacement }

export function BackgroundTaskRow({ threadId, task, placement }: Props) {
  const id = useId()
  const [isExpanded, setIsExpanded] = useState(false)
  // Each update replaces the whole object, so a new attempt clears the old error, and a row is
  // never both stopping and failed.
  const [stop, setStop] = useState<{ isStopping?: boolean; error?: string }>({})
  const hostKey = useThread(threadId)?.remoteServerId
  // Called for collapsed rows too, because hooks can't be conditional. `isExpanded` tells it
  // whether the output is wanted.
  const output = useBackgroundTaskOutput(threadId, task, isExpanded)
  const { stopAction, startedAt, lastProgressAt } = task
  const command = task.command?.trim()
  // Uses `||` and not `??`, so that a description of nothing but spaces, which is trimmed to an
  // empty string, falls through to the command and then to the general label.
  const title = translateKnownMessage(task.description.trim()) || command || t('Background task')
  const told = translateKnownMessage(task.progress?.trim() ?? '')
  // Drops progress that would only repeat what the row already says. With the title "Run tests"
  // and the progress "Run tests", nothing is added. An empty text is not rendered either, because
  // the checks below need a truthy value.
  const progress = [title, command].includes(told) ? undefined : told
  // The category decides, except that `other` says too little, so the kind is used in its place.
  const { Icon, label } = DISPLAY_KINDS[task.category === 'other' ? task.kind : task.category]
  const isCard = placement === 'right'

  async function handleStop(action: TaskAction) {
    // Ignores further presses while a stop is under way, so the action is sent once.
    if (stop.isStopping) return
    setStop({ isStopping: true })
    try {
      await invokeTaskAction(threadId, action)
      setStop({})
    } catch (error) {
      setStop({ error: translateErrorMessage(error) })
      // The error is rendered only in the details, so a collapsed row has to open for the user to
      // see it.
      setIsExpanded(true)
    }
  }

  // Used when the title is the command itself and the row is expanded. A long command then wraps
  // and scrolls within 8 lines in the card, or 4 above the composer, where there is less room.
  const wrapped = `overflow-y-auto wrap-anywhere whitespace-pre-wrap ${isCard ? 'max-h-[8lh]' : 'max-h-[4lh]'}`
  // Above the composer, the header of an expanded row sticks to the top, so the title and the stop
  // button stay in reach while the details scroll. `aria-controls` is set only while the details
  // exist, because it must not point to a missing element. The card has progress in its summary
  // line, and the other placement has it in the details with the time since the last progress. The
  // command gets its own section only if it isn't already the title. Times pass through
  // `toOwnTime` with the thread's host, because the task's clock may be that of another machine.
  return (
    <li data-row-key={task.taskId} className="shrink-0">
      <div
        data-summary="true"
        className={`flex items-center gap-1 pr-0.5 ${isExpanded && !isCard ? 'sticky top-0 z-1 border-b border-border bg-composer' : ''}`}
      >
        <button
          type="button"
          aria-expanded={isExpanded}
          aria-controls={isExpanded ? `${id}-details` : undefined}
          className="flex min-h-row min-w-0 flex-1 items-center gap-2 rounded-md px-2 py-1 text-left -outline-offset-2 outline-focus hover:bg-default-soft focus-visible:outline-2"
          onClick={() => setIsExpanded(!isExpanded)}
        >
          <Icon aria-hidden className="mx-px size-3.5 shrink-0 text-muted" />
          <span
            className={`flex min-w-0 flex-1 ${isCard ? 'flex-col' : `items-baseline gap-x-2 ${isExpanded ? 'flex-wrap' : ''}`}`}
          >
            <span
              className={title === command ? `font-mono ${isExpanded ? wrapped : 'truncate'}` : 'truncate'}
            >
              {title}
            </span>
            <span className="shrink-0 truncate text-muted">
              {t(label)}
              {startedAt !== undefined && (
                <>
                  {' · '}
                  <ElapsedTimeLabel startedAt={toOwnTime(hostKey, startedAt)} />
                </>
              )}
              {isCard && progress && ` · ${progress}`}
            </span>
          </span>
          <ChevronRight
            aria-hidden
            className={`size-3.5 shrink-0 text-muted transition-transform ${isExpanded ? 'rotate-90' : ''}`}
          />
        </button>
        {stopAction && (
          <ThreadDockIconButton
            compact
            danger
            label={stop.isStopping ? t('Stopping {title}', { title }) : t('Stop {title}', { title })}
            tooltip={stop.isStopping ? t('Stopping') : t('Stop')}
            isPending={stop.isStopping}
            onPress={() => void handleStop(stopAction)}
          >
            <Square fill="currentColor" className="size-2.5!" />
          </ThreadDockIconButton>
        )}
      </div>
      {isExpanded && (
        <div id={`${id}-details`} className="flex flex-col gap-1.5 pr-2 pb-2 pl-8 text-muted">
          {command && command !== title && (
            <section aria-label={t('Command')}>
              {t('Command')}
              <pre className="max-h-40 overflow-y-auto wrap-anywhere whitespace-pre-wrap text-foreground">
                {command}
              </pre>
            </section>
          )}
          {!isCard && progress && (
            <p className="wrap-anywhere whitespace-pre-wrap">
              {progress}{' '}
              {lastProgressAt !== undefined && (
                <ElapsedTimeLabel progress startedAt={toOwnTime(hostKey, lastProgressAt)} />
              )}
            </p>
          )}
          {task.outputAction ? (
            <BackgroundTaskOutputView {...output} />
          ) : (
            <p>{t("This task's output isn't available.")}</p>
          )}
          {stop.error && <Failure message={stop.error} />}
        </div>
      )}
    </li>
  )
}

function BackgroundTaskOutputView({ state, retry }: ReturnType<typeof useBackgroundTaskOutput>) {
  // Covers refreshes as well as the first load, but only the first load shows the loader. A
  // refresh leaves the old output visible and is marked just by `aria-busy`, so the view doesn't
  // flicker with each poll.
  const isBusy = state.status === 'loading' || (state.status === 'ready' && state.refreshing)
  return (
    <section aria-label={t('Output')} aria-busy={isBusy} className="flex flex-col gap-1">
      {state.status === 'loading' && (
        <p role="status" className="appears-late flex items-center gap-2">
          <PixelLoader size="xxs" />
          {t('Loading the output')}
        </p>
      )}
      {state.status === 'error' && (
        <Failure message={state.message}>
          <Button size="sm" variant="ghost" className="text-foreground" onPress={retry}>
            {t('Try again')}
          </Button>
        </Failure>
      )}
      {state.status === 'ready' && (
        <>
          {state.truncated && (
            <p>
              {t('Only the end of the output is shown ({bytes} bytes in total).', {
                bytes: state.totalBytes.toLocaleString(i18n.locale),
              })}
            </p>
          )}
          {state.output ? (
            <OutputText text={cleanTerminalText(state.output)} />
          ) : (
            <p>{t('No output yet.')}</p>
          )}
        </>
      )}
    </section>
  )
}

/** Opens at the newest line and follows new output, unless the user has scrolled up. */
function OutputText({ text }: { text: string }) {
  // The two refs need two elements: the outer one has the limited height and scrolls, and the
  // inner one grows with the text. `tabIndex` lets keyboard users focus the box and scroll it.
  const { scrollRef, contentRef } = useStickToBottomBox()
  return (
    <div
      ref={scrollRef}
      tabIndex={0}
      className="max-h-48 overflow-y-auto -outline-offset-2 outline-focus focus-visible:outline-2"
    >
      <div ref={contentRef}>
        <CodeBlock text={text} lang="plain" />
      </div>
    </div>
  )
}

/**
 * Serves both a failed stop and a failed read. The read passes its retry button as `children`,
 * while a failed stop has none, because the row's stop button can be pressed again.
 */
function Failure({ message, children }: { message: string; children?: ReactNode }) {
  return (
    <div role="alert" className="flex items-center gap-1.5 text-danger">
      <CircleAlert aria-hidden className="size-3.5 shrink-0" />
      <span className="min-w-0 wrap-anywhere">{message}</span>
      {children}
    </div>
  )
}
