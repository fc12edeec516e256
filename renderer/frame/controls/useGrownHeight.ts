import { type RefObject, useLayoutEffect, useRef } from 'react'

/**
 * Makes a text area as high as its text in browsers that don't support `field-sizing`. The element's own
 * styles limit the height.
 */
export function useGrownHeight(isWanted = true): RefObject<HTMLTextAreaElement | null> {
  const ref = useRef<HTMLTextAreaElement>(null)
  const isLeftToUs = isWanted && !CSS.supports('field-sizing', 'content')

  // Runs after every render, because text also changes without typing, for example when a draft is restored.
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
  // Keeps the parent's height while the field is measured. The field is low for a moment, and the scroll area
  // around it would jump.
  place.style.minHeight = `${place.offsetHeight}px`
  field.style.height = 'auto'
  field.style.height = `${field.scrollHeight + field.offsetHeight - field.clientHeight}px`
  place.style.minHeight = minHeight
}
