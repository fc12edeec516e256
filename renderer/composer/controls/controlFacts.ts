import type { ComposerControl, FamilySelection, MenuControl, ToggleControl } from '../types.ts'

/* Functions that describe a composer control, for layout, keyboard shortcuts and analytics. */

export const DEFAULT_COLLAPSE_TIER = 1

/**
 * Returns the tier of a control's label. In a narrow toolbar, the labels of tier 1 are hidden first.
 * Undefined if the label always stays visible.
 */
export function controlCollapseTier({ tier, hideLabelOnWrap }: ComposerControl): number | undefined {
  return tier ?? (hideLabelOnWrap ? DEFAULT_COLLAPSE_TIER : undefined)
}

export function isMenuControl(control: ComposerControl): control is MenuControl {
  return control.kind === undefined || control.kind === 'menu'
}

export function isPermissionControl(control: ComposerControl): boolean {
  return (control.kind === 'toggle' || isMenuControl(control)) && control.iconKind === 'permission'
}

export function isModeToggleControl(
  control: ComposerControl,
): control is ToggleControl & { label: 'Plan' | 'Work' } {
  return control.kind === 'toggle' && (control.label === 'Plan' || control.label === 'Work')
}

export function isFastToggleControl(control: ComposerControl): control is ToggleControl & { label: 'Fast' } {
  return control.kind === 'toggle' && control.label === 'Fast'
}

type Options = MenuControl['options']

export function optionIds(options: Options = []): string[] {
  return options.map((option) => (typeof option === 'string' ? option : option.id))
}

/** Returns the label of the option with this id, or the id itself if there is no such option. */
export function optionLabel(options: Options | undefined, id = ''): string {
  const option = options?.[optionIds(options).indexOf(id)]
  return typeof option === 'object' ? option.label : id
}

export function familySelectionSummary({ columns }: FamilySelection): string {
  return columns.map(({ models }) => optionLabel(models.options, models.value)).join(' + ')
}
