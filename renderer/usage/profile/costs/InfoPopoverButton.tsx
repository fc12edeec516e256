/*
 * Puts an icon button inside a tooltip and keeps one open state for both, so hovering and pressing
 * can't disagree.
 */
import { Info } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'

/** Explains figures: on hover, or pressed where nothing hovers. */
export function InfoPopoverButton({ label, children }: { label: string; children: ReactNode }) {
  // The tooltip writes this through onOpenChange and the button flips it. That works because
  // shouldCloseOnPress is off, which leaves the press to the button.
  const [isOpen, setOpen] = useState(false)
  return (
    <Tooltip
      isOpen={isOpen}
      onOpenChange={setOpen}
      shouldCloseOnPress={false}
      delay={250}
      placement="top"
      className="max-w-72 space-y-2 text-xs"
      content={children}
    >
      <Button
        isIconOnly
        size="sm"
        variant="ghost"
        aria-label={label}
        aria-expanded={isOpen}
        className="icon-button shrink-0"
        onPress={() => setOpen(!isOpen)}
      >
        <Info aria-hidden />
      </Button>
    </Tooltip>
  )
}
