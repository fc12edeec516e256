import { useLayoutEffect, useRef } from 'react'
import { isAtBottom } from './scrollGeometry.ts'

/** Keeps a small scroll area at its end while its content grows, unless the user has scrolled up in it. */
export function useStickToBottomBox() {
  const scrollRef = useRef<HTMLDivElement>(null)
  const contentRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const box = scrollRef.current
    if (!box || !contentRef.current) return undefined
    let isFollowing = true
    let lastTop = 0
    const observer = new ResizeObserver(() => {
      if (!isFollowing) return
      box.scrollTop = box.scrollHeight
      lastTop = box.scrollTop
    })
    const handleScroll = () => {
      isFollowing = isAtBottom(box) || (isFollowing && box.scrollTop >= lastTop)
      lastTop = box.scrollTop
    }
    observer.observe(contentRef.current)
    box.addEventListener('scroll', handleScroll, { passive: true })
    return () => {
      observer.disconnect()
      box.removeEventListener('scroll', handleScroll)
    }
  }, [])
  return { scrollRef, contentRef }
}
