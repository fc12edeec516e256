import { type ReactNode, useState } from 'react'

const USED_PARTS = '.quorvane-mention-input, .quorvane-composer-toolbar'

/**
 * Over a terminal, the composer shows its controls only while it is used. What stands above it must not begin or end that:
 * it would move away under the pointer, and the press would be lost.
 */
export function ComposerPlace({ isCollapsible, children }: { isCollapsible: boolean; children: ReactNode }) {
  const [isInUse, setIsInUse] = useState(false)
  return (
    <div
      data-keep-clear-of-toasts
      data-collapsed={(isCollapsible && !isInUse) || undefined}
      className="quorvane-composer-place relative mx-3 mb-3"
      onFocus={({ target }) => target.closest(USED_PARTS) && setIsInUse(true)}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Who only looks into another window comes back to the same field.
        const stays = [relatedTarget, document.activeElement].some((next) => currentTarget.contains(next))
        if (!stays) setIsInUse(false)
      }}
    >
      {children}
    </div>
  )
}
