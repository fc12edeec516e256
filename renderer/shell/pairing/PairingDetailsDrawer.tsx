/*
 * Shows the manual pairing fields in a sheet and keeps their state.
 */
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../frame/text/t.ts'
import { PairingFields, usePairingForm } from './PairingFields.tsx'
import type { PairingActions } from './usePairingActions.ts'

type Props = { isOpen: boolean; onClose: () => void; pairing: PairingActions }

/** Lets the user type the address of their first host instead of scanning its code. */
export function PairingDetailsDrawer({ isOpen, onClose, pairing }: Props) {
  // Kept outside the sheet's content, so typed text survives closing and reopening the sheet while
  // this component stays mounted. `isOpen` should therefore be switched instead of unmounting the
  // drawer.
  const form = usePairingForm(pairing)
  return (
    <MobileSheet isOpen={isOpen} onClose={onClose} label={t('Enter manually')}>
      <div className="m-sheet-head">{t('Enter manually')}</div>
      <div className="flex flex-col gap-3 overflow-y-auto px-4 pb-1 *:shrink-0">
        <PairingFields {...form} />
      </div>
    </MobileSheet>
  )
}
