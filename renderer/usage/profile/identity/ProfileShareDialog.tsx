/*
 * Shows the share card in a dialog with a button that copies it as an image. The button measures
 * the card as it stands on screen and sends that rectangle to the host, then shows a confirmation
 * for two seconds.
 */
import { Check, Copy } from 'lucide-react'
import { useRef, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { ProfileShareCard, type ShareCardProps } from './ProfileShareCard.tsx'

const COPIED_MS = 2000

export function ProfileShareDialog({
  open,
  onClose,
  ...card
}: ShareCardProps & { open: boolean; onClose: () => void }) {
  const shown = useRef<HTMLDivElement>(null)
  const [isCopied, setCopied] = useState(false)

  async function copy(): Promise<void> {
    // The rectangle is relative to the viewport and is measured at each press, since the card may
    // have moved. If the card is not mounted, the empty DOMRect has zero size and the next line
    // ends the copy without calling the host.
    const { left: x, top: y, width, height } = shown.current?.getBoundingClientRect() ?? new DOMRect()
    if (width <= 0 || height <= 0) return
    try {
      await callHost('copyShareImage', { x, y, width, height })
      setCopied(true)
      setTimeout(() => setCopied(false), COPIED_MS)
    } catch {
      // If copying fails, the button doesn't show "Copied", so no other message is needed.
      setCopied(false)
    }
  }

  return (
    <Modal
      isOpen={open}
      onOpenChange={(isOpen) => isOpen || onClose()}
      title={<span className="block text-center">{t('Share your profile')}</span>}
      size="lg"
      className="max-w-170"
    >
      <div className="flex flex-col items-center gap-4">
        <ProfileShareCard ref={shown} {...card} />
        <Button variant="secondary" onPress={copy}>
          {isCopied ? <Check aria-hidden /> : <Copy aria-hidden />}
          {isCopied ? t('Copied') : t('Copy')}
        </Button>
      </div>
    </Modal>
  )
}
