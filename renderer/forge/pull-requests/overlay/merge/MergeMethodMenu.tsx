/*
 * Leads through a merge in two steps that share one flow object. Choosing a method in the menu
 * calls `flow.ask`; the popover is open for as long as `flow.method` is defined, and its panel
 * confirms or dismisses. Closing the popover in another way also ends in `flow.dismiss`, so the
 * flow stays the single place that knows which step is active.
 */
import { Popover } from '@heroui/react/popover'
import { ChevronDown, GitMerge } from 'lucide-react'
import { Button } from '../../../../frame/controls/Button.tsx'
import { t } from '../../../../frame/text/t.ts'
import { ResponsiveActionMenu } from '../../parts/ResponsiveActionMenu.tsx'
import { MERGE_METHODS, mergeMethodLabel } from '../../actions/mergeMethods.ts'
import { MergeConfirmPanel } from './MergeConfirmPanel.tsx'
import { usePrMergeFlow } from './usePrMergeFlow.ts'

/** A menu of merge methods, followed by a popover in the same place that asks for confirmation. */
export function MergeMethodMenu() {
  const flow = usePrMergeFlow()
  const { preferredMethod, mergeMethods } = flow.readiness
  // Puts the preferred method first and keeps the order of the others. If the methods were A, B
  // and C with B preferred, the menu would list B, A, C. The filter prevents B from appearing
  // twice, which would also duplicate an id.
  const methods = [preferredMethod, ...MERGE_METHODS.filter((method) => method !== preferredMethod)]
  // The span is `relative` so that the invisible button inside the popover covers exactly the area
  // of the visible trigger. Methods that aren't allowed stay in the list, disabled.
  return (
    <span className="relative flex">
      <ResponsiveActionMenu
        label={t('Ways to merge')}
        sections={[
          {
            id: 'methods',
            items: methods.map((method) => ({
              id: method,
              label: mergeMethodLabel(method),
              disabled: !mergeMethods.includes(method),
              // Merges nothing yet; that is left to `flow.confirm` in the panel.
              onSelect: () => flow.ask(method),
            })),
          },
        ]}
        trigger={
          <Button size="sm" isDisabled={flow.triggerDisabled} isPending={flow.merging}>
            <GitMerge />
            {t('Merge')}
            <ChevronDown />
          </Button>
        }
      />
      <Popover isOpen={flow.method !== undefined} onOpenChange={(isOpen) => !isOpen && flow.dismiss()}>
        {/* The popover needs a separate button that determines its position. */}
        <Button
          isDisabled
          excludeFromTabOrder
          aria-hidden
          className="invisible absolute inset-0 size-auto min-w-0"
        />
        <Popover.Content placement="bottom end" className="w-72">
          <Popover.Dialog>
            <MergeConfirmPanel
              flow={flow}
              heading={
                <Popover.Heading className="text-sm font-semibold">
                  {mergeMethodLabel(flow.selected)}
                </Popover.Heading>
              }
            />
          </Popover.Dialog>
        </Popover.Content>
      </Popover>
    </span>
  )
}
