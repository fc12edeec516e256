import { CaseSensitive, ChevronDown, ChevronUp, X } from 'lucide-react'
import type { KeyboardEvent, MouseEvent, Ref } from 'react'
import { isComposing } from '../../frame/util/isComposing.ts'
import { hasOnScreenKeyboard } from '../../runtime/values/hardwareKeyboard.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'

type Props = {
  /** The text input. */
  ref?: Ref<HTMLInputElement>
  query: string
  onQueryChange: (query: string) => void
  caseSensitive: boolean
  onToggleCaseSensitive: () => void
  matchCount: number
  /** Whether only a part of the text was searched, so that there may be more matches. */
  matchCountCapped?: boolean
  /** Explains why there are no matches. Shown instead of "Nothing found". */
  emptyText?: string | undefined
  isSearching?: boolean
  currentIndex: number
  onNext: () => void
  onPrev: () => void
  onClose: () => void
  placeholder?: string
  /** Must set the bar's maximum width, so that a floating bar doesn't touch the sides. */
  className: string
}

export function FindBar({ ref, placeholder = t('Find'), className, ...props }: Props) {
  const { query, matchCount, onNext, onPrev, onClose } = props
  function handleKeyDown(event: KeyboardEvent): void {
    const isStep = event.key === 'Enter' && event.target instanceof HTMLInputElement
    if (isComposing(event) || (!isStep && event.key !== 'Escape')) return
    event.preventDefault()
    event.stopPropagation()
    if (!isStep) onClose()
    else if (event.shiftKey) onPrev()
    else onNext()
  }
  /**
   * After a click on a button, focuses the input, because the user may want to search for something else. A
   * button that was pressed by keyboard (`detail` is 0) keeps the focus.
   */
  function handleClick({ currentTarget, detail }: MouseEvent): void {
    if (detail > 0 && !hasOnScreenKeyboard()) currentTarget.querySelector('input')?.focus()
  }
  const count = `${matchCount}${props.matchCountCapped ? '+' : ''}`
  return (
    <div
      role="search"
      className={`flex items-center gap-0.5 rounded-panel border border-border bg-overlay p-1 ps-3 text-sm shadow-overlay ${className}`}
      onKeyDownCapture={handleKeyDown}
      onClickCapture={handleClick}
    >
      <input
        ref={ref}
        value={query}
        aria-label={placeholder}
        placeholder={placeholder}
        spellCheck={false}
        className="w-44 min-w-0 bg-transparent outline-none placeholder:text-muted"
        onChange={({ target }) => props.onQueryChange(target.value)}
      />
      <span
        role="status"
        className="min-w-16 shrink-0 px-1 text-end text-xs whitespace-nowrap text-muted tabular-nums"
      >
        {query &&
          (matchCount > 0
            ? props.currentIndex < 0
              ? count
              : t('{current} of {count}', { current: props.currentIndex + 1, count })
            : !props.isSearching && (props.emptyText ?? t('Nothing found')))}
      </span>
      <IconButton
        size="sm"
        label={t('Match case')}
        isActive={props.caseSensitive}
        onPress={props.onToggleCaseSensitive}
      >
        <CaseSensitive className="size-4" />
      </IconButton>
      <IconButton size="sm" label={t('Previous match')} isDisabled={matchCount === 0} onPress={onPrev}>
        <ChevronUp className="size-4" />
      </IconButton>
      <IconButton size="sm" label={t('Next match')} isDisabled={matchCount === 0} onPress={onNext}>
        <ChevronDown className="size-4" />
      </IconButton>
      <IconButton size="sm" label={t('Close find')} onPress={onClose}>
        <X className="size-4" />
      </IconButton>
    </div>
  )
}
