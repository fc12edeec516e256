/*
 * Provides the frame and the controls that visuals have in common: a titled card with a toolbar, a
 * status line, a source view and two buttons. The parts hold no state. Callers own what is shown
 * and pass it in, together with the callbacks that change it.
 */
import { Maximize2, type LucideIcon } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { CodeBlock } from '../markdown/CodeBlock.tsx'

/*
 * Parts that are shared by all visuals. A visual is an interactive part of an agent's answer, such as a chart
 * or a page.
 */

export type VisualProps = {
  source: string
  title: string
  /**
   * Version of the format that `source` is written in. `NativeVisual` picks its parser by it.
   */
  version: number
  complete: boolean
  isStreaming: boolean
  /**
   * True if this visual doesn't run, because the maximum number of visuals in the message are already
   * running.
   */
  limited: boolean
}

type CardProps = ComponentProps<'div'> & { icon: LucideIcon; title: string; actions: ReactNode }

/**
 * Further props are spread after the role and the label, so a caller can replace those. The class
 * name comes last and can't be replaced. `title` is taken out of the props, so it doesn't become a
 * tooltip of the whole card.
 */
export function VisualCard({ icon: Icon, title, actions, children, ...props }: CardProps) {
  return (
    <div
      role="group"
      aria-label={title}
      {...props}
      className="@container overflow-hidden rounded-md border border-border text-sm"
    >
      <div className="flex min-h-toolbar flex-wrap items-center justify-end gap-x-0.5 border-b border-border ps-3 pe-1.5">
        <Icon aria-hidden className="me-1.5 size-4 shrink-0 text-(--visual-accent,var(--muted))" />
        <span title={title} className="min-w-32 flex-1 truncate py-2 font-medium">
          {title}
        </span>
        <div className="flex items-center gap-0.5">{actions}</div>
      </div>
      {children}
    </div>
  )
}

/**
 * The status role makes this a live region, so screen readers announce a changed text without
 * moving the focus.
 */
export function VisualStatus({ children }: { children: ReactNode }) {
  return (
    <p role="status" className="px-3 py-2 text-xs text-muted">
      {children}
    </p>
  )
}

/**
 * Can take the focus, so that the keyboard can scroll long source. Pass `isBounded` as false where
 * the surroundings already limit the height, as in full screen.
 */
export function VisualSource({
  text,
  lang,
  isBounded = true,
}: {
  text: string
  lang: string
  isBounded?: boolean
}) {
  return (
    <div
      tabIndex={0}
      className={`overflow-y-auto px-3 py-2 -outline-offset-2 ${isBounded ? 'max-h-[70vh]' : ''}`}
    >
      <CodeBlock text={text.trim()} lang={lang} className="text-xs leading-relaxed" />
    </div>
  )
}

/**
 * The label names the view that a press leads to, not the current one.
 */
export function SourceToggle({
  showsSource,
  onChange,
}: {
  showsSource: boolean
  onChange: (showsSource: boolean) => void
}) {
  return (
    <Button size="sm" variant="ghost" className="text-muted" onPress={() => onChange(!showsSource)}>
      {showsSource ? t('Preview') : t(msg('Source', 'code of a preview'))}
    </Button>
  )
}

export function ExpandButton({ onPress }: { onPress: () => void }) {
  return (
    <IconButton size="sm" label={t('Open full screen')} tooltipDelay={300} onPress={onPress}>
      <Maximize2 className="size-3.5" />
    </IconButton>
  )
}
