import { type ReactNode, useId, useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { showHidden } from '../../frame/text/showHidden.ts'
import { t } from '../../frame/text/t.ts'
import { InlineMarkdown } from '../../timeline/markdown/InlineMarkdown.tsx'
import { withoutInlineMarks } from '../../timeline/markdown/text/inlineMarks.ts'
import { answerLabel } from './agentWords.ts'
import { handleOptionKeys, optionShortcut } from './formKit/handleOptionKeys.ts'
import { isDecliningOption, suggestedOption } from './requestReaders.ts'
import type { RequestOption } from './types.ts'

type Props = {
  options: readonly RequestOption[]
  isDisabled: boolean
  leadingActions?: ReactNode
  /** For long labels: stacks the options in a column if there isn't enough width. */
  stacksWhenNarrow?: boolean
  onChoose: (optionId: string) => void
}

export function ApprovalOptionBar({
  options,
  isDisabled,
  leadingActions,
  stacksWhenNarrow,
  onChoose,
}: Props) {
  const [focusedId, setFocusedId] = useState<string>()
  if (options.length === 0) return null
  const suggested = suggestedOption(options)
  // While the user moves among the options by keys, highlight the one that Enter would choose.
  const highlighted = options.find(({ optionId }) => optionId === focusedId) ?? suggested
  // `justify-start` keeps the first options in reach. Otherwise, they would overflow at the top, where the user
  // can't scroll to them.
  const stacked = stacksWhenNarrow
    ? '@max-[44rem]/request:flex-col @max-[44rem]/request:justify-start @max-[44rem]/request:flex-nowrap @max-[44rem]/request:*:w-full @max-[44rem]/request:*:max-w-none @max-[44rem]/request:*:justify-start'
    : ''
  return (
    <div
      role="group"
      aria-label={t('Answers')}
      className={`-m-1 flex max-h-[35vh] flex-wrap items-center justify-end gap-1.5 overflow-y-auto p-1 ${stacked}`}
      onKeyDownCapture={(event) =>
        !isDisabled && handleOptionKeys(event, event.currentTarget, '[data-approval-option]', { isRow: true })
      }
      onFocus={({ target }) =>
        target.matches(':focus-visible') && setFocusedId(target.dataset.approvalOption)
      }
      onBlur={() => setFocusedId(undefined)}
    >
      {leadingActions}
      {options.map((option, index) => (
        <ApprovalOptionButton
          key={option.optionId}
          option={option}
          index={index}
          isSuggested={option === suggested}
          isHighlighted={option === highlighted}
          isDisabled={isDisabled}
          onChoose={onChoose}
        />
      ))}
    </div>
  )
}

function ApprovalOptionButton(
  props: Pick<Props, 'isDisabled' | 'onChoose'> & {
    option: RequestOption
    index: number
    isSuggested: boolean
    isHighlighted: boolean
  },
) {
  const { option, index, isSuggested, isHighlighted, isDisabled, onChoose } = props
  const { optionId, description } = option
  const label = showHidden(answerLabel(option.label))
  const descriptionId = useId()
  const declines = isDecliningOption(option)
  return (
    <Tooltip
      content={description && <InlineMarkdown text={description} />}
      delay={400}
      className="max-w-md"
      isDisabled={!description}
    >
      <Button
        data-approval-option={optionId}
        data-suggested={isSuggested || undefined}
        variant={isHighlighted ? 'primary' : declines ? 'ghost' : 'secondary'}
        // Never truncate a label, because two lasting permissions may differ only in their last word.
        className={`h-auto min-h-(--control-height) max-w-[min(28rem,100%)] shrink-0 gap-1.5 py-1 text-start leading-snug whitespace-normal pointer-fine:pl-1.5 ${declines && !isHighlighted ? 'text-muted' : ''}`}
        isDisabled={isDisabled}
        aria-describedby={description ? descriptionId : undefined}
        render={(button) => <button {...button} aria-keyshortcuts={optionShortcut(index)} />}
        onPress={() => onChoose(optionId)}
      >
        <span
          aria-hidden
          className="mt-0.5 grid size-4 shrink-0 place-items-center self-start rounded-sm border border-current/30 text-2xs tabular-nums pointer-coarse:hidden"
        >
          {index + 1}
        </span>
        <span className="min-w-0 wrap-anywhere">
          <InlineMarkdown text={label} keepsStars />
        </span>
        {description && (
          <span id={descriptionId} hidden>
            {withoutInlineMarks(description)}
          </span>
        )}
      </Button>
    </Tooltip>
  )
}
