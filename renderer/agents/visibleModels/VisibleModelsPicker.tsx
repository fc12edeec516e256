/*
 * Renders the button that shows how many models are visible, and the popover or mobile menu that
 * it opens. The hidden lists come in as a prop and are only read here. A change made in the panel
 * goes to the parent, and the count follows once the parent passes the new lists back.
 */
import { useMemo, useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { modelVisibility } from './modelVisibility.ts'
import type { HiddenModelsByKey } from './resolveHiddenModelsByKey.ts'
import type { VisibleModelsGroup } from './visibleModelsGroup.ts'
import { VisibleModelsPanel } from './VisibleModelsPanel.tsx'

export type VisibleModelsPickerProps = {
  groups: readonly VisibleModelsGroup[]
  hiddenIdsByKey: HiddenModelsByKey
  /**
   * Called with the new lists of hidden models. Only contains the agents and modes whose list has changed, so
   * merge it into the stored lists.
   */
  onHiddenIdsChange: (hiddenIdsByKey: Record<string, string[]>) => void
  listAriaLabel: string
  isDisabled?: boolean | undefined
  triggerClassName?: string
}

/** Selects the models that are shown in the model menus. */
export function VisibleModelsPicker(props: VisibleModelsPickerProps) {
  const {
    groups,
    hiddenIdsByKey,
    listAriaLabel,
    isDisabled = false,
    triggerClassName = 'tabular-nums',
  } = props
  const { mobile } = useResponsiveMenuMode()
  // Combined with `isDisabled` wherever it is used below, so a picker that becomes disabled while
  // open disappears.
  const [isOpen, setOpen] = useState(false)
  // Lives here rather than in the panel, so that the agent is still selected when the picker is
  // opened again. The initial value is read only on the first render, so the panel copes with a
  // kind that is missing from `groups`.
  const [selectedKind, selectKind] = useState(groups[0]?.kind)
  // Builds a set for each key, so it is only redone when the parent passes a different object.
  const visibility = useMemo(() => modelVisibility(hiddenIdsByKey), [hiddenIdsByKey])
  const rows = groups.flatMap(({ unifiedModels }) => unifiedModels)
  // For example "3 / 5" if two of five rows are hidden in every mode that offers them.
  const counts = `${visibility.countVisible(rows)} / ${rows.length}`
  // With several agents the size is fixed, so it doesn't jump when agents with longer or shorter
  // lists are chosen. A single list may shrink to fit its content.
  const size = groups.length > 1 ? 'h-112 w-144' : 'max-h-112 w-96'
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen && !isDisabled}
      onOpenChange={(open) => setOpen(open && !isDisabled)}
      label={listAriaLabel}
      placement="bottom end"
      dialogClassName={`flex max-w-[calc(100vw-2rem)] flex-col p-0 ${size}`}
      trigger={
        <Button
          size="sm"
          variant="secondary"
          aria-label={`${listAriaLabel}: ${counts}`}
          className={triggerClassName}
          isDisabled={isDisabled}
          onPress={() => mobile && setOpen(true)}
        >
          {counts}
        </Button>
      }
    >
      <VisibleModelsPanel
        groups={groups}
        label={listAriaLabel}
        visibility={visibility}
        selectedKind={selectedKind}
        onSelectKind={selectKind}
        onChange={(lists) => Object.keys(lists).length > 0 && props.onHiddenIdsChange(lists)}
        onClose={() => setOpen(false)}
      />
    </ResponsiveMenuSurface>
  )
}
