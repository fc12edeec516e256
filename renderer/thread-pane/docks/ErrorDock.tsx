/*
 * Shows each error, warning or notice of a thread as a panel that holds one truncated line when
 * collapsed and the full text when open. The message is split into a summary and details, and the
 * wording, icon and colour follow from the kind of state. If the message carries an unread
 * message, a further button hands that back to the prompt. Whether a panel is open is its own
 * state, while the list of errors and their dismissal belong to the parent.
 */
import { CircleAlert, Info, TextCursorInput, TriangleAlert, X } from 'lucide-react'
import { useId, useState } from 'react'
import { describeAgentFailure } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import type { ErrorDockState } from '../compose/errorDockStates.ts'
import { ThreadDock, ThreadDockBody } from './kit/ThreadDock.tsx'
import { ThreadDockHeader } from './kit/ThreadDockHeader.tsx'
import { ThreadDockCollapseButton, ThreadDockIconButton } from './kit/ThreadDockIconButton.tsx'
import { DOCK_SCROLL_CLASS } from './kit/ThreadDockList.tsx'
import { offerUnreadMessage, takeUnreadMessage, unreadMessageIn } from './unreadMessage.ts'
import { InlineMarkdown } from '../../timeline/markdown/InlineMarkdown.tsx'
import { withoutInlineMarks } from '../../timeline/markdown/text/inlineMarks.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'

/**
 * Counted in characters. On a wide layout, a text without line breaks gets the expand button only
 * above this length.
 */
const LONGEST_LINE = 120

/**
 * Joins the lines of an error. Adds missing full stops, because sentences would otherwise run into each
 * other.
 */
const onOneLine = (text: string) => text.replace(/([^\s.:;,!?…])\s*\n\s*/g, '$1. ')

export function ErrorDocks({
  threadId,
  errors,
  onDismiss,
}: {
  threadId: string
  errors: readonly ErrorDockState[]
  onDismiss: (sourceItemId: string) => void
}) {
  // Keyed by the source item, so that a panel keeps its own open or collapsed state when another
  // one is dismissed.
  return errors.map((state) => (
    <ErrorDock
      key={state.sourceItemId}
      threadId={threadId}
      state={state}
      onDismiss={() => onDismiss(state.sourceItemId)}
    />
  ))
}

/**
 * `isNotice` is tested first and wins over the severity, so a notice with severity `warning` still
 * looks like a notice. Whatever is neither notice nor warning looks like an error.
 */
function lookOf({ severity, isNotice }: ErrorDockState) {
  if (isNotice) {
    return {
      title: t('Notice'),
      icon: Info,
      color: 'text-muted',
      show: t('Show more'),
      hide: t('Show less'),
      dismiss: t('Dismiss'),
    }
  }
  if (severity === 'warning') {
    return {
      title: t('Warning'),
      icon: TriangleAlert,
      color: 'text-warning',
      show: t('Show the whole warning'),
      hide: t('Collapse the warning'),
      dismiss: t('Dismiss the warning'),
    }
  }
  return {
    title: t('Error'),
    icon: CircleAlert,
    color: 'text-danger',
    show: t('Show the whole error'),
    hide: t('Collapse the error'),
    dismiss: t('Dismiss the error'),
  }
}

type Props = { threadId: string; state: ErrorDockState; onDismiss: () => void }

function ErrorDock({ threadId, state, onDismiss }: Props) {
  const textId = useId()
  // On a phone, show the whole text at first, because there is no tooltip for a truncated line.
  const isCompact = useCompactLayout()
  // The layout sets only the initial value. A later change of the window's size leaves the panel
  // as it is.
  const [collapsed, setCollapsed] = useState(!isCompact)
  const { summary, details } = describeAgentFailure(state.message)
  // The line break between the parts also makes each message with details expandable below,
  // however short it is.
  const fullText = details ? `${summary}\n${details}` : summary
  // On a wide layout, a single line of 120 characters gets no button and one of 121 does. A
  // compact layout always has the button, because its panels start open and must be collapsible.
  const isExpandable = isCompact || fullText.includes('\n') || fullText.length > LONGEST_LINE
  const { title, icon, color, show, hide, dismiss } = lookOf(state)
  return (
    <ThreadDock collapsed={collapsed} ariaLabel={title}>
      <ThreadDockHeader
        icon={icon}
        iconClassName={color}
        title={title}
        actions={
          <>
            {isExpandable && (
              <ThreadDockCollapseButton
                collapsed={collapsed}
                label={collapsed ? show : hide}
                controlsId={textId}
                onPress={() => setCollapsed(!collapsed)}
              />
            )}
            {unreadMessageIn(state.message) && (
              <ThreadDockIconButton
                label={t('Add to prompt')}
                onPress={() => {
                  // Taking the message replaces the offer that the dismiss button makes, so this
                  // path dismisses the error without calling `offerUnreadMessage`.
                  takeUnreadMessage(threadId, state.message)
                  onDismiss()
                }}
              >
                <TextCursorInput />
              </ThreadDockIconButton>
            )}
            <ThreadDockIconButton
              label={dismiss}
              tooltip={t('Dismiss')}
              onPress={() => {
                onDismiss()
                // Still has the text after the dismissal, because `state` is the value from this
                // render.
                offerUnreadMessage(threadId, state.message)
              }}
            >
              <X />
            </ThreadDockIconButton>
          </>
        }
      >
        {collapsed && (
          <span role="alert" title={withoutInlineMarks(summary)} className="truncate text-muted">
            <InlineMarkdown text={onOneLine(summary)} />
          </span>
        )}
      </ThreadDockHeader>
      {!collapsed && (
        <ThreadDockBody>
          <p id={textId} className={`wrap-anywhere whitespace-pre-wrap ${DOCK_SCROLL_CLASS}`}>
            <InlineMarkdown text={fullText} />
          </p>
        </ThreadDockBody>
      )}
    </ThreadDock>
  )
}
