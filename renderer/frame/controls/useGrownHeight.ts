import { type RefObject, useLayoutEffect, useRef } from 'react'

/**
 * Makes a field of several lines as high as its text, for browsers that don't know `field-sizing`. Its limits are those of
 * its styles.
 */
export function useGrownHeight(isWanted = true): RefObject<HTMLTextAreaElement | null> {
  const ref = useRef<HTMLTextAreaElement>(null)
  const isLeftToUs = isWanted && !CSS.supports('field-sizing', 'content')

  // Also after text that nobody typed, such as a restored draft.
  useLayoutEffect(() => {
    if (isLeftToUs && ref.current) fit(ref.current)
  })
  useLayoutEffect(() => {
    const field = ref.current
    if (!isLeftToUs || !field) return undefined
    let width = field.offsetWidth
    const observer = new ResizeObserver(() => {
      if (field.offsetWidth === width) return
      width = field.offsetWidth
      fit(field)
    })
    observer.observe(field)
    return () => observer.disconnect()
  }, [isLeftToUs])
  return ref
}

function fit(field: HTMLTextAreaElement): void {
  const place = field.parentElement!
  const { minHeight } = place.style
  // The field is low for a moment, and what scrolls around it would jump.
  place.style.minHeight = `${place.offsetHeight}px`
  field.style.height = 'auto'
  field.style.height = `${field.scrollHeight + field.offsetHeight - field.clientHeight}px`
  place.style.minHeight = minHeight
}
