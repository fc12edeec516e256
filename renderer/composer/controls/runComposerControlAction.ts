import type { RefObject } from 'react'
import { getModelControlOptions } from '../../agents/modelOptions.ts'
import { t } from '../../frame/text/t.ts'
import { offerUndo } from '../../frame/toast/offerUndo.ts'
import type { ComposerControl, MenuControl, ToggleControl } from '../types.ts'
import {
  isFastToggleControl,
  isMenuControl,
  isModeToggleControl,
  isPermissionControl,
  optionIds,
} from './controlFacts.ts'

export type ComposerAction =
  | 'toggle-work-plan'
  | 'cycle-effort'
  | 'toggle-fast'
  | 'cycle-permission'
  | 'open-model-picker'
  | 'start-dictation'

export type ComposerActionContext = {
  controls: readonly ComposerControl[]
  /** As they are by then: what a control changes is the configuration that it was made for. */
  latestControls: RefObject<readonly ComposerControl[]>
  onOpenModelPicker: () => void
  onStartDictation?: () => boolean
}

/** What the composer's keys do. False when the action doesn't apply: the key then goes on. */
export function runComposerControlAction(action: ComposerAction, context: ComposerActionContext): boolean {
  const { controls } = context
  switch (action) {
    case 'toggle-work-plan':
      return toggle(controls.find(isModeToggleControl))
    case 'cycle-effort': {
      const control = controls.find((each) => each.kind === 'effort-context')
      if (!control) return false
      return cycle({
        ...control,
        options: control.efforts ?? [],
        value: control.effortValue ?? '',
        onChange: control.onEffortChange,
      })
    }
    case 'toggle-fast':
      return toggleFast(controls)
    case 'cycle-permission': {
      const control = controls.find(isPermissionControl)
      if (control?.kind === 'toggle') {
        const isTaken = toggle(control)
        if (isTaken && !control.isSelected) offerToAskAgain(context, control)
        return isTaken
      }
      if (!control || !isMenuControl(control)) return false
      const isTaken = cycle(control)
      if (isTaken && nextOption(control) === control.unaskedOption) offerToAskAgain(context, control)
      return isTaken
    }
    case 'open-model-picker': {
      const canOpen = controls.some((control) => control.kind === 'provider-model' && !control.isDisabled)
      if (canOpen) context.onOpenModelPicker()
      return canOpen
    }
    case 'start-dictation':
      return context.onStartDictation?.() ?? false
  }
}

function toggle(control: ToggleControl | undefined): boolean {
  if (!control || control.isDisabled || control.disabledReason) return false
  control.onChange?.(!control.isSelected)
  return true
}

type Options = Pick<MenuControl, 'options' | 'value'>

function cycle({
  isDisabled,
  onChange,
  ...options
}: Options & Pick<MenuControl, 'isDisabled' | 'onChange'>): boolean {
  const next = nextOption(options)
  if (isDisabled || next === undefined) return false
  onChange?.(next)
  return true
}

function nextOption({ options, value }: Options): string | undefined {
  const ids = optionIds(options)
  return ids[(ids.indexOf(value) + 1) % ids.length]
}

/** The key is that for printing, and an agent at work goes on at once with what it would have asked about. */
function offerToAskAgain(
  { latestControls }: ComposerActionContext,
  before: ToggleControl | MenuControl,
): void {
  offerUndo(t("The agent won't ask before it acts."), () => {
    const control = latestControls.current.find(isPermissionControl)
    if (control?.kind === 'toggle') control.onChange?.(false)
    else if (control && isMenuControl(control) && before.kind !== 'toggle') control.onChange?.(before.value)
  })
}

/** With a crew, the switch is its lead's. */
function toggleFast(controls: readonly ComposerControl[]): boolean {
  const inBar = controls.find(isFastToggleControl)
  if (inBar) return toggle(inBar)
  const crew = controls.find((control) => control.kind === 'crew')
  if (!crew || crew.isDisabled || crew.model.isDisabled) return false
  const { lead, leadFastControl, leadProviders, onLeadChange } = crew.model
  if (leadFastControl) return toggle(leadFastControl)
  const provider = leadProviders.find(({ kind }) => kind === lead.agentKind)
  if (!provider || !getModelControlOptions(provider.capabilities, lead.model).fast.available) return false
  onLeadChange({ ...lead, fast: !lead.fast })
  return true
}
