/*
 * Draws one composer control by choosing a component for its kind. Menus with their own component
 * get shared props for collapsing and for returning the focus, while static labels, toggles and
 * the mode chip are drawn here. Their text sits in `HideableLabel`, which marks it with a collapse
 * tier so that it can be hidden when space is short. `mayHideLabel` then decides whether a tooltip
 * has to stand in for the text, so the two must agree on when a label can disappear.
 */
import { ToggleButton } from '@heroui/react/toggle-button'
import { X } from 'lucide-react'
import type { ReactElement, ReactNode } from 'react'
import type { PressEvent } from 'react-aria-components/Button'
import { EffortControl } from '../../agents/controls/EffortControl.tsx'
import { FieldPicker } from '../../agents/controls/FieldPicker.tsx'
import { ModelMenu } from '../../agents/menu/ModelMenu.tsx'
import { Button } from '../../frame/controls/Button.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import type { ComposerControl, MenuControl, StaticControl, ToggleControl } from '../types.ts'
import { controlCollapseTier, isModeToggleControl, optionIds } from './controlFacts.ts'
import { CrewControl } from './crew/CrewControl.tsx'
import { EffortBarsIcon } from './EffortBarsIcon.tsx'
import { ModelFamilyControl } from './model/ModelFamilyControl.tsx'
import { PermissionLevelIcon } from './PermissionLevelIcon.tsx'

export function ComposerControlView({
  control,
  onReturnFocus,
}: {
  control: ComposerControl
  onReturnFocus?: () => void
}) {
  const collapseTier = controlCollapseTier(control)
  const inBar = {
    collapseTier,
    hideLabelOnWrap: collapseTier !== undefined,
    // Opening a menu must leave the focus alone, so only closing it calls `onReturnFocus`.
    onOpenChange: (isOpen: boolean) => !isOpen && onReturnFocus?.(),
  }
  switch (control.kind) {
    case 'provider-model':
      return <ModelMenu {...control} {...inBar} showFamilySelectionSummary={false} />
    case 'effort-context':
      if (!control.familySelection) return <EffortControl {...control} {...inBar} />
      // `familySelection` is passed again after the spread because the check above narrows only
      // that property, not the type of the whole `control`.
      return <ModelFamilyControl {...control} {...inBar} familySelection={control.familySelection} />
    case 'crew':
      return (
        <CrewControl {...control} {...inBar} isDisabled={control.isDisabled ?? control.model.isDisabled} />
      )
    case 'static':
      return <StaticLabel control={control} />
    case 'toggle':
      if (!isModeToggleControl(control)) return <Toggle control={control} onPointed={onReturnFocus} />
      // Only plan mode has an indicator. Otherwise the agent works normally, which is the default.
      return control.isSelected && <ModeChip control={control} onLeft={onReturnFocus} />
    case 'menu':
    // A control without a kind is a menu.
    case undefined:
      return (
        <FieldPicker
          {...control}
          {...inBar}
          buttonVariant="ghost"
          icon={composerControlIcon(control)}
          placeholder={
            control.placeholder ?? (control.iconKind === 'permission' ? t('Permissions') : undefined)
          }
          onChange={(id) => control.onChange?.(id)}
        />
      )
  }
}

/**
 * The accessible name is set on the outer element, so it remains when the visible text is hidden.
 * The label takes a tab stop only if its text may be hidden, because keyboard users then need the
 * focus to open the tooltip.
 */
function StaticLabel({ control }: { control: StaticControl }) {
  const label = (
    <span
      role="img"
      aria-label={control.value}
      tabIndex={mayHideLabel(control) ? 0 : undefined}
      className="quorvane-composer-static"
    >
      {control.icon}
      <HideableLabel control={control}>{control.value}</HideableLabel>
    </span>
  )
  return withTooltip(mayHideLabel(control) && control.value, label)
}

/**
 * Shown only while the mode is on, so a press can only turn it off. The accessible name says so,
 * whereas the visible text is just the mode's label.
 */
function ModeChip({ control, onLeft }: { control: ToggleControl; onLeft?: () => void }) {
  const name = t('Turn off {toggleLabel}', { toggleLabel: shownLabel(control) })
  function handlePress(): void {
    control.onChange?.(false)
    // The chip disappears once the mode is off, and the focus would be lost with it, so hand it
    // back.
    onLeft?.()
  }
  return withTooltip(
    mayHideLabel(control) && name,
    <Button
      variant="ghost"
      aria-label={name}
      isDisabled={control.isDisabled}
      className="quorvane-composer-mode-chip"
      onPress={handlePress}
    >
      {control.icon}
      <HideableLabel control={control}>{shownLabel(control)}</HideableLabel>
      <X aria-hidden className="size-3" />
    </Button>,
  )
}

/**
 * A `disabledReason` takes precedence over the label in the tooltip. It also makes the toggle
 * appear unselected and ignore changes, even though the button itself stays enabled.
 */
function Toggle({ control, onPointed }: { control: ToggleControl; onPointed?: () => void }) {
  const { disabledReason, className = '' } = control
  const label = shownLabel(control)
  return withTooltip(
    disabledReason ?? (mayHideLabel(control) && label),
    // An unavailable control shows the reason in its tooltip. Don't disable its button, because only a
    // focusable button can show a tooltip.
    <ToggleButton
      variant="ghost"
      aria-label={label}
      isIconOnly={control.iconOnly}
      isDisabled={!disabledReason && control.isDisabled}
      isSelected={!disabledReason && control.isSelected}
      data-unavailable={disabledReason ? '' : undefined}
      data-fills-icon={control.fillIconOnSelect ? '' : undefined}
      data-current-state={control.isCurrentState ? '' : undefined}
      className={`quorvane-composer-toggle ${className}`}
      onChange={(isSelected) => !disabledReason && control.onChange?.(isSelected)}
      // Return the focus to the prompt only after a click. Keyboard users may want to move on to the next
      // control.
      onPress={({ pointerType }) => isPointed(pointerType) && onPointed?.()}
    >
      {composerControlIcon(control)}
      <HideableLabel control={control}>{label}</HideableLabel>
    </ToggleButton>,
  )
}

/**
 * Whether a button was pressed with a mouse, pen or finger, rather than with the keyboard or by a screen
 * reader.
 */
const isPointed = (pointerType: PressEvent['pointerType']) =>
  pointerType !== 'keyboard' && pointerType !== 'virtual'

/**
 * An icon-only control renders no text at all. Without a collapse tier, the attribute is left out
 * and the text isn't marked for hiding.
 */
function HideableLabel({ control, children }: { control: ToggleControl | StaticControl; children: string }) {
  if (control.iconOnly) return null
  return (
    <span
      data-collapse-tier={controlCollapseTier(control)}
      className="quorvane-composer-label-hideable truncate"
    >
      {children}
    </span>
  )
}

/**
 * The control's own icon wins over one derived from `iconKind`. A permission toggle counts as two
 * levels: off is position 0 and on is position 1.
 */
function composerControlIcon(control: ToggleControl | MenuControl): ReactNode {
  if (control.icon) return control.icon
  const isPermission = control.iconKind === 'permission'
  if (control.kind === 'toggle')
    return isPermission && <PermissionLevelIcon position={Number(control.isSelected)} count={2} />
  const ids = optionIds(control.options)
  // `indexOf` gives -1 for a value that isn't among the options, which is raised to 0, so the icon
  // shows the first level.
  if (isPermission)
    return <PermissionLevelIcon position={Math.max(ids.indexOf(control.value), 0)} count={ids.length} />
  return control.iconKind === 'effort' && <EffortBarsIcon effort={control.value} efforts={ids} />
}

/**
 * `displayLabel` is a message that still has to be translated, while `label` is used as it is.
 */
const shownLabel = ({ displayLabel, label }: ToggleControl) => (displayLabel ? t(displayLabel) : label)

const mayHideLabel = (control: ToggleControl | StaticControl) =>
  control.iconOnly === true || controlCollapseTier(control) !== undefined

/**
 * Without a text, the tooltip is disabled rather than left out. The control keeps its place in the
 * React tree and isn't remounted when the text comes or goes.
 */
function withTooltip(text: string | false, control: ReactElement): ReactElement {
  return (
    <Tooltip content={text} isDisabled={!text} delay={0}>
      {control}
    </Tooltip>
  )
}
