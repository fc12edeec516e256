/*
 * Shows a model's settings behind one button, as columns in a popover or as sections in a mobile
 * sheet. The current values come from the props and changes go out through callbacks, so the
 * component itself keeps only whether the menu is open and a context size that waits for
 * confirmation. Choosing an effort reports it at once, while a context size may first pass through
 * the confirmation popover.
 */
import { type ReactNode, useState } from 'react'
import {
  ContextReloadConfirmPopover,
  shouldConfirmContextChange,
} from '../../composer/controls/small/ContextReloadConfirmPopover.tsx'
import { OptionsHeader } from '../../frame/controls/OptionsHeader.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { useKeptElement } from '../../frame/util/useKeptElement.ts'
import {
  OptionColumn,
  OptionToggleRow,
  type PickerOption,
  SheetOptionSection,
} from '../../frame/controls/optionLists.tsx'
import { type CollapsibleLabelProps, PickerTrigger, type TriggerAppearance } from './PickerTrigger.tsx'
import { usePickerOpenState } from './usePickerOpenState.ts'

/** The options that the model supports, with their current values. */
export type EffortChoices = {
  /**
   * A missing list counts as empty, and an empty list gets no column.
   */
  efforts?: readonly PickerOption[]
  effortValue?: string
  onEffortChange?: (id: string) => void
  contextSizes?: readonly PickerOption[]
  contextValue?: string
  onContextChange?: (id: string) => void
  /** Asks for confirmation before changing the context size, because that restarts the session. */
  confirmContextChange?: boolean
  contextSizeReloadStopsSubagents?: boolean
  thinkingSupported?: boolean
  thinkingValue?: boolean
  onThinkingChange?: (isOn: boolean) => void
  /**
   * Its presence alone shows the switch, even while the value is false. The label joins the
   * button's text only while it is true.
   */
  workflows?: { label: string; value: boolean; onChange: (isOn: boolean) => void }
  icon?: ReactNode
}

export type EffortControlProps = CollapsibleLabelProps &
  EffortChoices & {
    triggerAppearance?: TriggerAppearance
    label?: string
    isDisabled?: boolean
    openSignal?: number
    onOpenChange?: (isOpen: boolean) => void
  }

/**
 * A button that opens the settings for effort, context size, thinking and workflows. Renders nothing if the
 * model supports none of them.
 */
export function EffortControl(props: EffortControlProps) {
  const { efforts = [], contextSizes = [], effortValue, contextValue, thinkingSupported, workflows } = props
  const { mobile } = useResponsiveMenuMode()
  const [trigger, keepTrigger] = useKeptElement<HTMLButtonElement>()
  // A context size that was chosen but not yet confirmed, with the position for its popover. The
  // parent hears of it only after confirmation.
  const [pending, setPending] = useState<{ id: string; anchor: { x: number; y: number } }>()

  const hasSwitches = thinkingSupported === true || workflows !== undefined
  const hasLists = efforts.length > 0 || contextSizes.length > 0
  const hasBothLists = efforts.length > 0 && contextSizes.length > 0
  // A model without settings counts as disabled, so the menu can't be opened for it. The hook has
  // to run before the early return below, because React needs the same hooks in each render.
  const { isOpen, setOpen } = usePickerOpenState({
    ...props,
    isDisabled: props.isDisabled === true || !(hasLists || hasSwitches),
  })
  if (!hasLists && !hasSwitches) return null

  function handleEffort(id: string): void {
    // With two lists the menu stays open, so that both can be set in one visit. A single list
    // closes after the choice.
    if (!hasBothLists) setOpen(false)
    props.onEffortChange?.(id)
  }

  function handleContext(id: string): void {
    // Choosing the current size again never asks. It still calls onContextChange, like other
    // choices that need no confirmation.
    const asks = props.confirmContextChange && id !== contextValue && shouldConfirmContextChange()
    // A pending confirmation closes the menu even if there are two lists.
    if (asks || !hasBothLists) setOpen(false)
    if (!asks) return props.onContextChange?.(id)
    // The button's position is read once, at the moment of the choice. Without a mounted button
    // the popover is anchored at 0, 0.
    const { x = 0, y = 0 } = trigger?.getBoundingClientRect() ?? {}
    setPending({ id, anchor: { x, y } })
  }

  const label = props.label ?? t('Effort')
  // These become the button's text, for example "High · 1M" for an effort and a context size with
  // those labels. Missing values and switched-off workflows are filtered out, and if nothing is
  // left the button names the kind of setting instead.
  const values = [
    labelOf(efforts, effortValue),
    labelOf(contextSizes, contextValue),
    workflows?.value && workflows.label,
  ]
  // Effort comes last, so on desktop its column takes the focus whenever it exists. Context takes
  // it only when it is the sole list.
  const lists = [
    { label: t('Context'), options: contextSizes, value: contextValue, onSelect: handleContext },
    { label: t('Effort'), options: efforts, value: effortValue, onSelect: handleEffort },
  ].filter(({ options }) => options.length > 0)
  const switches = hasSwitches && (
    <div className={hasLists && !mobile ? 'border-t border-separator' : ''}>
      <OptionsHeader>{t('Options')}</OptionsHeader>
      <div className={mobile ? '' : 'p-1'}>
        {thinkingSupported && (
          <OptionToggleRow
            label={t('Thinking')}
            value={props.thinkingValue ?? false}
            onChange={(isOn) => props.onThinkingChange?.(isOn)}
          />
        )}
        {workflows && <OptionToggleRow {...workflows} onChange={workflows.onChange} />}
      </div>
    </div>
  )

  // The sheet header is hidden if the only list has the same label as the menu, since the title
  // would otherwise appear twice. This happens with efforts alone and no label prop.
  return (
    <>
      <ResponsiveMenuSurface
        isPicker
        isOpen={isOpen}
        onOpenChange={setOpen}
        label={label}
        hideSheetHeader={lists.length === 1 && lists[0]?.label === label}
        contentClassName={hasBothLists ? 'w-80' : 'w-48'}
        dialogClassName="flex max-h-96 flex-col p-0"
        trigger={
          <PickerTrigger
            ref={keepTrigger}
            appearance={props.triggerAppearance ?? 'composer'}
            label={label}
            text={values.filter(Boolean).join(' · ') || (thinkingSupported ? t('Thinking') : t('Options'))}
            icon={props.icon}
            className="quorvane-composer-effort-control"
            collapse={props}
            isDisabled={props.isDisabled}
            onOpen={() => setOpen(true)}
          />
        }
      >
        {mobile ? (
          <div className="m-sheet-list">
            {lists.map((list) => (
              <SheetOptionSection key={list.label} {...list} />
            ))}
            {switches}
          </div>
        ) : (
          <>
            <div className="flex min-h-0">
              {lists.map((list, index) => (
                <OptionColumn
                  key={list.label}
                  {...list}
                  hasNeighbor={index < lists.length - 1}
                  takesFocus={index === lists.length - 1}
                />
              ))}
            </div>
            {switches}
          </>
        )}
      </ResponsiveMenuSurface>
      {pending && (
        <ContextReloadConfirmPopover
          anchorPosition={pending.anchor}
          contextLabel={labelOf(contextSizes, pending.id) ?? pending.id}
          stopsSubagents={props.contextSizeReloadStopsSubagents ?? false}
          onCancel={() => setPending(undefined)}
          onConfirm={() => {
            // Clearing the state closes the popover. The id can still be read on the next line,
            // because pending keeps its value from this render.
            setPending(undefined)
            props.onContextChange?.(pending.id)
          }}
        />
      )}
    </>
  )
}

/**
 * An id that isn't listed is shown as it is, and an undefined id gives undefined, which drops it
 * from the button's text.
 */
const labelOf = (options: readonly PickerOption[], id: string | undefined) =>
  options.find((option) => option.id === id)?.label ?? id
