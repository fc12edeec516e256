import { Popover } from '@heroui/react/popover'
import { TextQuote } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button } from 'react-aria-components/Button'
import { createPortal } from 'react-dom'
import { shallow } from 'zustand/shallow'
import { PluginIcon } from '../../extensions/plugins/PluginIcon.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import { useMediaQuery } from '../../frame/util/useMediaQuery.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { returnFocusToPrompt } from '../controls/focusPrompt.ts'
import { selectRange } from './caret.ts'
import { SLOT_SELECTOR } from './createComposerUndoHistory.ts'

/** Renders React content into the editor's chips. Observes the editor, because undo replaces all chips. */
export function ChipSlots({ root }: { root: HTMLElement }) {
  const [slots, setSlots] = useState<HTMLElement[]>([])

  useEffect(() => {
    let known: HTMLElement[] = []
    const findSlots = () => {
      const found = [...root.querySelectorAll<HTMLElement>(SLOT_SELECTOR)]
      if (shallow(found, known)) return
      // When a chip is dragged, the browser inserts a copy with the content that React had rendered. Remove
      // that content before React renders into the copy.
      for (const slot of found) if (!known.includes(slot)) slot.replaceChildren()
      known = found
      setSlots(found)
    }
    findSlots()
    const observer = new MutationObserver(findSlots)
    observer.observe(root, { childList: true, subtree: true })
    return () => observer.disconnect()
  }, [root])

  return slots.map((slot, index) => {
    const { pluginIcon } = slot.dataset
    const content = pluginIcon ? (
      <PluginIcon pluginId={pluginIcon} className="size-full" />
    ) : (
      <SelectionPreview
        text={slot.parentElement?.dataset.selectionText ?? ''}
        onLeave={() => writeBehind(slot.parentElement, root)}
        onClose={() => returnFocusToPrompt(root)}
      />
    )
    return createPortal(content, slot, index)
  })
}

function writeBehind(chip: HTMLElement | null, root: HTMLElement): void {
  if (!chip) return
  const place = new Range()
  place.setStartAfter(chip)
  root.focus({ preventScroll: true })
  selectRange(place)
}

/**
 * Shows the quoted text in a tooltip, or in a popover on touch screens and in narrow windows. After a click,
 * or when the popover closes, the focus returns to the editor, so that typing continues there.
 */
function SelectionPreview({
  text,
  onLeave,
  onClose,
}: {
  text: string
  onLeave: () => void
  onClose: () => void
}) {
  const hasNoHover = useMediaQuery('(hover: none), (pointer: coarse)')
  const isCompact = useCompactLayout()
  const isHoveredOver = !hasNoHover && !isCompact
  const trigger = (
    <Button className="quorvane-selection-chip__trigger" onPress={isHoveredOver ? onLeave : undefined}>
      <TextQuote aria-hidden />
      <span className="quorvane-slash-chip__name">{text.replace(/\s+/g, ' ')}</span>
    </Button>
  )
  const scrolling = 'max-h-[50vh] overflow-y-auto whitespace-pre-wrap wrap-anywhere'

  if (isHoveredOver) {
    return (
      <Tooltip delay={300} closeDelay={150} content={<div className={scrolling}>{text}</div>}>
        {trigger}
      </Tooltip>
    )
  }
  return (
    <Popover onOpenChange={(isOpen) => isOpen || onClose()}>
      {trigger}
      <Popover.Content placement="top" className="max-w-[min(24rem,100vw-2rem)]">
        <Popover.Dialog aria-label={t('Quoted text')} data-selection-preview-dialog="" className={scrolling}>
          {text}
        </Popover.Dialog>
      </Popover.Content>
    </Popover>
  )
}
