/*
 * Shows the last step before a merge, driven entirely by the `flow` object from the caller. Its
 * `readiness` says what blocks the merge and whether that can be bypassed; the buttons and the
 * switch report back through the flow's callbacks. The panel keeps no state, so the bypass choice
 * lives in the flow.
 */
import { ShieldOff } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../../../frame/controls/Button.tsx'
import { SwitchLabel } from '../../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../../frame/text/t.ts'
import type { PrMergeFlow } from './usePrMergeFlow.ts'

/**
 * Asks for confirmation before a merge. Shows what blocks the merge, and lets the user bypass that if
 * possible.
 */
export function MergeConfirmPanel({ flow, heading }: { flow: PrMergeFlow; heading?: ReactNode }) {
  // The coloured box needs a reason or a bypass to show, so a block with neither leaves it out. A
  // soft block gets the warning colour, another one the danger colour. The Merge button also
  // checks that the selected method is among `mergeMethods`, because that list can change while
  // the panel is open.
  const { isBlocked, isSoftBlock, blockReason, canBypass, bypassLabel, mergeMethods } = flow.readiness
  return (
    <div className="flex flex-col gap-3">
      {heading}
      <p className="text-xs text-muted">
        {t('This merges the commits that you see here. If there are newer ones, nothing is merged.')}
      </p>
      {isBlocked && (blockReason || canBypass) && (
        <div
          className={`flex flex-col gap-2 rounded-md px-3 py-2 text-xs ${isSoftBlock ? 'bg-warning-soft' : 'bg-danger-soft'}`}
        >
          {blockReason && <p>{blockReason}</p>}
          {canBypass && (
            <SwitchLabel isSelected={flow.bypass} onChange={flow.setBypass}>
              <ShieldOff aria-hidden className="size-3.5 shrink-0" />
              {bypassLabel}
            </SwitchLabel>
          )}
        </div>
      )}
      <div className="flex flex-wrap justify-end gap-2">
        <Button size="sm" variant="ghost" onPress={flow.dismiss}>
          {t('Cancel')}
        </Button>
        <Button
          size="sm"
          isDisabled={flow.disabled || !mergeMethods.includes(flow.selected)}
          onPress={flow.confirm}
        >
          {t('Merge')}
        </Button>
      </div>
    </div>
  )
}
