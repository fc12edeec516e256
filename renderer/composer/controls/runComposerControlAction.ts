import { getModelControlOptions } from '../../agents/modelOptions.ts'
import { isSupervised } from '../../contracts/records/agents/capabilities.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { announce } from '../../frame/util/announce.ts'
import type { ComposerControl, MenuControl, ToggleControl } from '../types.ts'
import {
  isFastToggleControl,
  isMenuControl,
  isModeToggleControl,
  isPermissionControl,
  optionIds,
  optionLabel,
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
  onOpenModelPicker: () => void
  onStartDictation?: () => boolean
}

/**
 * Runs the action of a keyboard shortcut. Returns false if it doesn't apply, so that the key keeps its usual
 * effect.
 */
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
    case 'cycle-permission':
      return changePermission(controls.find(isPermissionControl))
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
  if (!control || !isUsable(control)) return false
  const { label, displayLabel, isSelected } = control
  control.onChange?.(!isSelected)
  const isOn = isSelected ? t('Off') : t('On')
  // The switch for plan mode is labelled "Plan" or "Work". Always announce it as "Plan", which is what On and
  // Off refer to.
  const name = isModeToggleControl(control) ? t('Plan') : displayLabel ? t(displayLabel) : label
  announce(`${name}: ${isOn}`)
  return true
}

const isUsable = (control: ToggleControl | MenuControl) =>
  !control.isDisabled && !(control.kind === 'toggle' && control.disabledReason)

type Options = Pick<MenuControl, 'options' | 'value'>

function cycle({
  isDisabled,
  onChange,
  ...options
}: Options & Pick<MenuControl, 'isDisabled' | 'onChange'>): boolean {
  const next = nextOption(options)
  if (isDisabled || next === undefined) return false
  onChange?.(next)
  announce(optionLabel(options.options, next))
  return true
}

function nextOption({ options, value }: Options): string | undefined {
  const ids = optionIds(options)
  return ids[(ids.indexOf(value) + 1) % ids.length]
}

/**
 * Switches the permission, but never to full access, only away from it. Users may press this shortcut by
 * mistake, and a running agent would immediately do what it had to ask for.
 */
function changePermission(control: ComposerControl | undefined): boolean {
  if (control?.kind === 'toggle') {
    if (control.isSelected) return toggle(control)
    return isUsable(control) && sayWhereToAllowAll()
  }
  if (!control || !isMenuControl(control)) return false
  const options = optionIds(control.options).filter((id) => id === control.value || isSupervised(id))
  return options.length > 1 ? cycle({ ...control, options }) : isUsable(control) && sayWhereToAllowAll()
}

function sayWhereToAllowAll(): true {
  toast.info(t('Full access can only be turned on with the shield below the message.'))
  return true
}

/** Switches fast mode. If the thread has a crew, only for its lead agent. */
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
