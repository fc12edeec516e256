import { Popover } from '@heroui/react/popover'
import { ChevronDown, GitMerge } from 'lucide-react'
import { Button } from '../../../../frame/controls/Button.tsx'
import { t } from '../../../../frame/text/t.ts'
import { ResponsiveActionMenu } from '../../parts/ResponsiveActionMenu.tsx'
import { MERGE_METHODS, mergeMethodLabel } from '../../actions/mergeMethods.ts'
import { MergeConfirmPanel } from './MergeConfirmPanel.tsx'
import { usePrMergeFlow } from './usePrMergeFlow.ts'

/** The methods as a menu, then the question in a bubble at the same place. */
export function MergeMethodMenu() {
  const flow = usePrMergeFlow()
  const { preferredMethod, mergeMethods } = flow.readiness
  const methods = [preferredMethod, ...MERGE_METHODS.filter((method) => method !== preferredMethod)]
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
        {/* The bubble needs a button of its own to point at. */}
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
