import { type ReactNode, useState } from 'react'

const USED_PARTS = '.quorvane-mention-input, .quorvane-composer-toolbar'

/**
 * Collapses the composer over a terminal while nobody uses the prompt or its toolbar. A press on a panel
 * above the prompt must neither expand nor collapse the composer, because the panel would move away under the
 * pointer, and miss the click.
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
        // Switching to another window also causes a blur. The composer is still in use then, and
        // `document.activeElement` stays the same.
        const stays = [relatedTarget, document.activeElement].some((next) => currentTarget.contains(next))
        if (!stays) setIsInUse(false)
      }}
    >
      {children}
    </div>
  )
}
