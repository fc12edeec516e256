import type { ComposerControl } from '../types.ts'
import { familySelectionSummary } from './controlFacts.ts'

/** At 0 every label shows. At each further level, those of that tier go. */
export const COMPOSER_WRAP_LEVELS = [0, 1, 2, 3, 4, 5] as const

export type WrapState = {
  level: number
  width?: number
  isDecreasing?: boolean
  /** The width at which the level was last raised. */
  raisedAt?: number
}

/** Labels come back only when the bar has grown past the width at which they went, so that it never flickers. */
export function nextWrapState(state: WrapState, fittingLevel: number, width: number): WrapState {
  if (width <= 0) return state
  const isDecreasing = width === state.width ? state.isDecreasing : width < (state.width ?? 0)
  const kept = { ...state, width, isDecreasing }
  if (fittingLevel > state.level) return { ...kept, level: fittingLevel, raisedAt: width }
  if (fittingLevel === state.level || isDecreasing || width <= (state.raisedAt ?? 0)) return kept
  return { ...kept, level: fittingLevel, raisedAt: undefined }
}

/** Changes when the controls' widths may have, and never while the user types. */
export function composerLayoutKey(controls: readonly ComposerControl[], hostKey = ''): string {
  return JSON.stringify([
    controls.map((control) => [control.hideLabelOnWrap, control.tier, shownBy(control)]),
    hostKey,
  ])
}

function shownBy(control: ComposerControl): unknown {
  switch (control.kind) {
    case 'provider-model':
      return [control.currentAgentKind, control.currentModel, control.presentationMode]
    case 'effort-context': {
      const { effortValue, contextValue, thinkingValue, workflows, familySelection } = control
      return [
        effortValue,
        contextValue,
        thinkingValue,
        workflows?.value,
        familySelection && familySelectionSummary(familySelection),
      ]
    }
    case 'crew':
      return [control.model.summary, control.model.binding.policy, control.model.binding.roles.length]
    case 'toggle':
      return [control.label, control.isSelected, control.iconOnly]
    case 'static':
    case 'menu':
    case undefined:
      return [control.value, control.iconOnly]
  }
}
