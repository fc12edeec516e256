/*
 * Shows a round merge button that opens a sheet where the user picks a merge method and confirms
 * it. The state comes from usePrMergeFlow, and the same flow object goes to MergeConfirmPanel, so
 * the rows and the panel act on one selection. The sheet is open exactly while flow.method is
 * defined: the trigger opens it by asking for the preferred method, and closing it dismisses the
 * flow.
 */
import { Check, GitMerge } from 'lucide-react'
import { ResponsiveMenuSurface } from '../../../../frame/controls/ResponsiveMenuSurface.tsx'
import { t } from '../../../../frame/text/t.ts'
import { MobileCircleButton } from '../../../../shell/phone/pageSlots.tsx'
import { MERGE_METHODS, mergeMethodLabel } from '../../actions/mergeMethods.ts'
import { MergeConfirmPanel } from './MergeConfirmPanel.tsx'
import { usePrMergeFlow } from './usePrMergeFlow.ts'

/** On a phone, one sheet has both the merge methods and the confirmation. */
export function MobileMergeButton() {
  const flow = usePrMergeFlow()
  // Only methods in mergeMethods get a row, in the order of MERGE_METHODS. Pressing another row
  // calls ask again, which replaces the pending method and keeps the sheet open.
  const { preferredMethod, mergeMethods } = flow.readiness
  return (
    <ResponsiveMenuSurface
      isOpen={flow.method !== undefined}
      onOpenChange={(isOpen) => !isOpen && flow.dismiss()}
      label={t('Merge this pull request?')}
      trigger={
        <MobileCircleButton
          variant="primary"
          aria-label={t('Merge')}
          isDisabled={flow.triggerDisabled}
          isPending={flow.merging}
          onPress={() => flow.ask(preferredMethod)}
        >
          <GitMerge />
        </MobileCircleButton>
      }
    >
      <div className="flex flex-col gap-3 px-4 pb-4">
        <div className="flex flex-col">
          {MERGE_METHODS.filter((method) => mergeMethods.includes(method)).map((method) => (
            <button
              key={method}
              type="button"
              aria-pressed={method === flow.selected}
              className="flex min-h-11 items-center gap-2 text-left text-base"
              onClick={() => flow.ask(method)}
            >
              <span className="flex-1">{mergeMethodLabel(method)}</span>
              {method === flow.selected && <Check aria-hidden className="size-4 text-accent" />}
            </button>
          ))}
        </div>
        <MergeConfirmPanel flow={flow} />
      </div>
    </ResponsiveMenuSurface>
  )
}
