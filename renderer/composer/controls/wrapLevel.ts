import type { ComposerControl } from '../types.ts'
import { familySelectionSummary } from './controlFacts.ts'

/** At level 0, all controls have labels. Each further level hides the labels of more controls. */
export const COMPOSER_WRAP_LEVELS = [0, 1, 2, 3, 4, 5] as const

export type WrapState = {
  level: number
  width?: number
  isDecreasing?: boolean
  /** The toolbar's width when labels were last hidden. */
  raisedAt?: number
}

/** Shows labels again only once the toolbar is wider than when they were hidden, to avoid flicker. */
export function nextWrapState(state: WrapState, fittingLevel: number, width: number): WrapState {
  if (width <= 0) return state
  const isDecreasing = width === state.width ? state.isDecreasing : width < (state.width ?? 0)
  const kept = { ...state, width, isDecreasing }
  if (fittingLevel > state.level) return { ...kept, level: fittingLevel, raisedAt: width }
  if (fittingLevel === state.level || isDecreasing || width <= (state.raisedAt ?? 0)) return kept
  return { ...kept, level: fittingLevel, raisedAt: undefined }
}

/**
 * Returns a key that changes whenever the toolbar has to be measured again. It contains everything that
 * affects the width of the controls, but nothing that changes while the user types.
 */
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
