/*
 * Offers chat and terminal as two tabs for showing an agent. The parent owns the selection: the
 * tabs display presentationMode and report a choice through onChange. A mode that isn't supported
 * stays visible but disabled, and for the terminal a reason names the agent.
 */
import { MessageSquare, SquareTerminal } from 'lucide-react'
import type { PresentationMode } from '../../../contracts/records/threads/threadConfig.ts'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../../frame/text/t.ts'

type Props = {
  presentationMode: PresentationMode
  onChange: (mode: PresentationMode) => void
  onPointed?: () => void
  /**
   * These two flags only disable a tab and don't move the selection, so the parent has to pass a
   * mode that fits them.
   */
  supportsGui: boolean
  supportsTerminal: boolean
  agentLabel: string
  className?: string
}

export function PresentationModeTabs({
  presentationMode,
  onChange,
  onPointed,
  supportsGui,
  supportsTerminal,
  agentLabel,
  className = '',
}: Props) {
  return (
    <div className={`flex justify-center ${className}`}>
      <SegmentedTabs
        ariaLabel={t('Show the agent as')}
        className="min-w-35"
        equalWidth
        delayActiveText
        shape="rounded"
        transparent
        active={presentationMode}
        onChange={onChange}
        onPointed={onPointed}
        tabs={[
          { id: 'gui', label: t('Chat'), icon: <MessageSquare />, disabled: !supportsGui },
          {
            id: 'terminal',
            label: t('CLI'),
            icon: <SquareTerminal />,
            disabled: !supportsTerminal,
            disabledReason: t("{label} can't run in a terminal here.", { label: agentLabel }),
          },
        ]}
      />
    </div>
  )
}
