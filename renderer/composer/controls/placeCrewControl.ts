import type { CrewMenuSection } from '../../agents/menu/modelMenuItem.ts'
import type { ComposerControl, CrewComposerControl, CrewRosterModel } from '../types.ts'
import { isFastToggleControl } from './controlFacts.ts'

/**
 * Adds saved crews to the model menu. If the thread has a crew, also adds the control that edits it. That
 * control replaces those for effort and fast mode, because each member of the crew has its own.
 */
export function placeCrewControl(
  controls: readonly ComposerControl[],
  {
    crewSection,
    roster,
    openSignal,
  }: { crewSection: CrewMenuSection; roster?: CrewRosterModel; openSignal?: number },
): ComposerControl[] {
  const withSection = controls.map((control) =>
    control.kind === 'provider-model' ? { ...control, crewSection } : control,
  )
  if (!roster) return withSection

  const leadFastControl = controls.find(isFastToggleControl)
  const crew: CrewComposerControl = {
    kind: 'crew',
    model: leadFastControl ? { ...roster, leadFastControl } : roster,
    isDisabled: roster.isDisabled,
    openSignal,
    hideLabelOnWrap: true,
    tier: 4,
  }
  const rest = withSection.filter((control) => !isFastToggleControl(control))
  const effortIndex = rest.findIndex(({ kind }) => kind === 'effort-context')
  const afterModel = rest.findIndex(({ kind }) => kind === 'provider-model') + 1
  const index = effortIndex === -1 ? afterModel || rest.length : effortIndex
  return rest.toSpliced(index, 0, crew).filter(({ kind }) => kind !== 'effort-context')
}
