/*
 * Provides the frame of a dock panel and the padded body inside it. The frame publishes its
 * placement through context, and the body reads it there, so callers state the placement once. A
 * body outside a frame gets the context's default, 'composer'.
 */
import type { ReactNode } from 'react'
import { t } from '../../../frame/text/t.ts'
import {
  type ThreadDockPlacement,
  ThreadDockPlacementContext,
  useThreadDockPlacement,
} from './dockContexts.tsx'

export type ThreadDockProps = {
  placement?: ThreadDockPlacement
  collapsed?: boolean
  className?: string
  ariaLabel?: string
  children?: ReactNode
}

const SURFACES = {
  composer: 'border-b border-border text-xs',
  right: 'overflow-hidden rounded-md bg-content-fill text-xs',
}

/** A panel with one part of a thread's state, such as its plan. */
export function ThreadDock(props: ThreadDockProps) {
  // `collapsed` only sets a data attribute here. The children are still rendered, so the caller
  // must leave out what a collapsed panel shouldn't show.
  const { placement = 'composer', collapsed = false, className = '', ariaLabel, children } = props
  return (
    <section
      aria-label={ariaLabel ?? t('Thread details')}
      data-collapsed={collapsed}
      data-placement={placement}
      className={`flex min-w-0 shrink-0 flex-col ${SURFACES[placement]} ${className}`}
    >
      <ThreadDockPlacementContext value={placement}>{children}</ThreadDockPlacementContext>
    </section>
  )
}

export type ThreadDockPadding = 'default' | 'compact' | 'media'

/**
 * Looked up by placement, then by padding: 'right' with 'compact' gives a top border and `p-1`,
 * while 'composer' has no border.
 */
const PADDINGS = {
  composer: { default: 'px-3 pb-2', compact: 'px-2 pb-1', media: 'px-2 pb-2' },
  right: {
    default: 'border-t border-border p-3',
    compact: 'border-t border-border p-1',
    media: 'border-t border-border p-2',
  },
}

export function ThreadDockBody(props: {
  padding?: ThreadDockPadding
  className?: string
  children?: ReactNode
}) {
  const { padding = 'default', className = '', children } = props
  return (
    <div className={`min-w-0 ${PADDINGS[useThreadDockPlacement()][padding]} ${className}`}>{children}</div>
  )
}
