import { MessageSquare, SquareTerminal } from 'lucide-react'
import type { PresentationMode } from '../../../contracts/records/threads/threadConfig.ts'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../../frame/text/t.ts'

type Props = {
  presentationMode: PresentationMode
  onChange: (mode: PresentationMode) => void
  /** A pointer has pressed a tab. Keys go on from one to the next. */
  onPointed?: () => void
  supportsGui: boolean
  supportsTerminal: boolean
  className?: string
}

export function PresentationModeTabs({
  presentationMode,
  onChange,
  onPointed,
  supportsGui,
  supportsTerminal,
  className = '',
}: Props) {
  return (
    <div
      role="presentation"
      className={`flex justify-center ${className}`}
      onClick={({ detail }) => detail > 0 && onPointed?.()}
    >
      <SegmentedTabs
        ariaLabel={t('Show the agent as')}
        className="min-w-35"
        equalWidth
        delayActiveText
        shape="rounded"
        transparent
        active={presentationMode}
        onChange={onChange}
        tabs={[
          { id: 'gui', label: t('Chat'), icon: <MessageSquare />, disabled: !supportsGui },
          { id: 'terminal', label: t('CLI'), icon: <SquareTerminal />, disabled: !supportsTerminal },
        ]}
      />
    </div>
  )
}
