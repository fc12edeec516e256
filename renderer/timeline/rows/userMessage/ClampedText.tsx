import { ChevronDown } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { useRowDisclosure } from '../RowLine.tsx'

const CLAMPED_LINES = 8

type Props = {
  children: ReactNode
  /**
   * The beginning of a long text. Rendered instead of `children` until the user expands the text, to save
   * time.
   */
  beginning?: ReactNode
  /**
   * Whether a search has found something in the text. The text is then expanded, because the match may be
   * beyond its first lines.
   */
  isFound?: boolean
}

/** Shows the first lines of a long message, with a button for the rest. */
export function ClampedText({ children, beginning, isFound = false }: Props) {
  const box = useRef<HTMLDivElement>(null)
  const text = useRef<HTMLDivElement>(null)
  const [isTooHigh, setTooHigh] = useState(false)
  const overflows = isTooHigh || Boolean(beginning)
  const [wantsAll, toggle] = useRowDisclosure()
  const isExpanded = wantsAll && overflows
  const openForMatch = useEffectEvent(() => wantsAll || toggle())
  useEffect(() => {
    if (isFound) openForMatch()
  }, [isFound])

  // The height is limited from the first paint on, so nothing moves when the text turns out to be longer.
  useLayoutEffect(() => {
    const element = text.current
    if (!element) return undefined
    const observer = new ResizeObserver(() => {
      const lineHeight = Number.parseFloat(getComputedStyle(element).lineHeight)
      setTooHigh(element.offsetHeight > CLAMPED_LINES * lineHeight + 1)
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [])

  function handleToggle(): void {
    box.current?.scrollTo({ top: 0 })
    toggle()
  }
  const look = isExpanded
    ? 'overflow-y-auto'
    : `overflow-hidden ${overflows ? 'quorvane-user-message-clamp' : ''}`
  return (
    <>
      <div
        ref={box}
        tabIndex={isExpanded ? 0 : undefined}
        data-user-message-content="true"
        className={look}
        style={{ maxHeight: isExpanded ? `max(50vh, ${CLAMPED_LINES}lh)` : `${CLAMPED_LINES}lh` }}
      >
        <div ref={text}>{(!isExpanded && beginning) || children}</div>
      </div>
      {overflows && (
        <IconButton
          size="sm"
          label={isExpanded ? t('Show less') : t('Show more')}
          aria-expanded={isExpanded}
          tooltipPlacement="top"
          tooltipDelay={300}
          className="absolute end-1.5 bottom-1.5 bg-content-fill"
          onPress={handleToggle}
        >
          <ChevronDown className={`size-4 ${isExpanded ? 'rotate-180' : ''}`} />
        </IconButton>
      )}
    </>
  )
}
