/*
 * Renders the top of a question form: who asks, the title, a description, a hint and the tabs for
 * its steps. The header takes the tabs as a node, and their presence decides by default whether
 * the title gets a paragraph of its own. The tabs keep no state: a click or key reports an index
 * through `onSelect`, and the highlight moves only when `activeIndex` changes.
 */
import { Check, type LucideIcon } from 'lucide-react'
import type { KeyboardEvent, ReactNode } from 'react'
import { t } from '../../../frame/text/t.ts'
import { InlineMarkdown } from '../../../timeline/markdown/InlineMarkdown.tsx'
import { withoutInlineMarks } from '../../../timeline/markdown/text/inlineMarks.ts'
import { stopKey } from './handleOptionKeys.ts'

type Props = {
  icon: LucideIcon
  /** Who is asking. */
  eyebrow?: string
  title: string
  description?: string | undefined
  hint?: string | false
  tabs?: ReactNode
  /**
   * Shows the title below the tabs too. Tabs truncate long names, and some agents put the whole
   * question there.
   */
  showsTitle?: boolean
  isRequired?: boolean
}

export function QuestionFormHeader({
  icon: Icon,
  eyebrow,
  title,
  description,
  hint,
  tabs,
  showsTitle = !tabs,
  isRequired,
}: Props) {
  // Shown in the eyebrow's row if there is one. The column beside the title then stays empty but
  // keeps its width, so that the text below still lines up with the eyebrow.
  const icon = <Icon aria-hidden className="size-4 shrink-0 text-muted" />
  // Appears once: after the title or, if that is hidden, after the paragraph that replaces it,
  // which falls back to the title when there is no description.
  const mark = isRequired && (
    <span aria-hidden className="text-warning">
      {' *'}
    </span>
  )
  return (
    <div className="flex flex-col gap-2">
      {eyebrow && (
        <p className="flex items-center gap-2 border-b border-border pb-2 wrap-anywhere text-muted">
          {icon}
          <span>
            <InlineMarkdown text={eyebrow} />
          </span>
        </p>
      )}
      <div className="flex gap-2">
        <span className={`flex w-4 shrink-0 items-center ${tabs ? 'h-(--control-height-sm)' : 'h-5'}`}>
          {!eyebrow && icon}
        </span>
        <div className={`flex min-w-0 flex-1 flex-col text-sm wrap-anywhere ${tabs ? 'gap-2' : 'gap-1'}`}>
          {tabs}
          {showsTitle && (
            <p className="max-h-[25vh] shrink-0 overflow-y-auto font-semibold">
              <InlineMarkdown text={title} />
              {mark}
            </p>
          )}
          {(!showsTitle || description) && (
            <p className="max-h-[25vh] overflow-y-auto whitespace-pre-wrap">
              <InlineMarkdown text={description || title} />
              {!showsTitle && mark}
            </p>
          )}
          {hint && <p className="text-xs text-muted">{hint}</p>}
        </div>
      </div>
    </div>
  )
}

export type QuestionStep = { id: string; label: string; answered: boolean }

export function QuestionStepTabs(props: {
  steps: readonly QuestionStep[]
  activeIndex: number
  isDisabled: boolean
  onSelect: (index: number) => void
}) {
  const { steps, activeIndex, isDisabled, onSelect } = props
  function handleKeyDown(event: KeyboardEvent<HTMLElement>) {
    const moves: Partial<Record<string, number>> = {
      ArrowRight: activeIndex + 1,
      ArrowLeft: activeIndex - 1,
      Home: 0,
      End: -1,
    }
    const move = moves[event.key]
    // Compare with `undefined`, because the move for Home is 0.
    if (move === undefined) return
    stopKey(event)
    // Wraps around at both ends. With 3 steps, ArrowRight on the last gives (3 + 3) % 3 = 0, and
    // both ArrowLeft on the first and End give (-1 + 3) % 3 = 2.
    const index = (move + steps.length) % steps.length
    onSelect(index)
    // The buttons are in the order of the steps, so the index finds the right one. Its `tabIndex`
    // may still be -1 here, which doesn't prevent focus from code.
    event.currentTarget.parentElement?.querySelectorAll('button')[index]?.focus()
  }
  return (
    <div role="tablist" aria-label={t('Steps')} className="flex flex-wrap gap-1">
      {steps.map(({ id, label, answered }, index) => (
        <button
          key={id}
          type="button"
          role="tab"
          title={withoutInlineMarks(label)}
          aria-selected={index === activeIndex}
          tabIndex={index === activeIndex ? 0 : -1}
          disabled={isDisabled}
          className={`flex h-(--control-height-sm) items-center gap-1.5 rounded-md px-2 text-xs outline-focus focus-visible:outline-2 aria-selected:text-foreground aria-selected:inset-ring aria-selected:inset-ring-muted ${answered ? 'bg-accent-soft' : 'text-muted hover:bg-default-soft'}`}
          onClick={() => onSelect(index)}
          onKeyDown={handleKeyDown}
        >
          {answered ? (
            <Check className="size-3" />
          ) : (
            <span aria-hidden className="w-3 tabular-nums">
              {index + 1}
            </span>
          )}
          <span className="max-w-32 truncate">{withoutInlineMarks(label)}</span>
        </button>
      ))}
    </div>
  )
}
