import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { t } from '../text/t.ts'

type Props = {
  label: string
  /** The CSS classes of the scroll area. They must limit its height. */
  className: string
  children: ReactNode
}

/**
 * A scroll area for code or text that the user is asked to allow. The line below it, right above the answer
 * buttons, says how many lines are out of sight.
 */
export function AreaToAllow({ label, className, children }: Props) {
  const area = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const [linesBelow, setLinesBelow] = useState(0)
  const [isScrolled, setIsScrolled] = useState(false)

  function measure(): void {
    const { scrollHeight, scrollTop, clientHeight } = area.current!
    const lineHeight = Number.parseFloat(getComputedStyle(content.current!).lineHeight) || 16
    // Rounded, because less than half a line is only the padding below the text.
    setLinesBelow(Math.round((scrollHeight - scrollTop - clientHeight) / lineHeight))
    setIsScrolled(scrollTop > 0)
  }

  useLayoutEffect(() => {
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(area.current!)
    sizes.observe(content.current!)
    return () => sizes.disconnect()
  }, [])

  return (
    <>
      <div
        ref={area}
        role="region"
        aria-label={label}
        tabIndex={0}
        className={`overflow-y-auto overscroll-contain rounded-sm outline-focus focus-visible:outline-2 ${className}`}
        onScroll={measure}
      >
        <div ref={content} className="flex flex-col gap-1.5">
          {children}
        </div>
      </div>
      {(linesBelow > 0 || isScrolled) && (
        // Once the user has scrolled to the end, this line is invisible but keeps its space. Otherwise the
        // answer buttons would move under the pointer.
        <p className={`text-end font-medium text-warning ${linesBelow > 0 ? '' : 'invisible'}`}>
          {t('{count, plural, one {# more line below} other {# more lines below}}', {
            count: linesBelow,
          })}
        </p>
      )}
    </>
  )
}
