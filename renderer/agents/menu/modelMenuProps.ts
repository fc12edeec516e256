import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'
import type { CollapsibleLabelProps, TriggerAppearance } from '../controls/PickerTrigger.tsx'
import type { CrewMenuSection, ModelMenuChange, ModelMenuOptionScope } from './modelMenuItem.ts'
import type { ModelPickerProvider } from './providerEntries.ts'

export type ModelMenuProps = CollapsibleLabelProps & {
  providers: readonly ModelPickerProvider[]
  currentAgentKind?: string
  currentModel?: string
  onChange: (change: ModelMenuChange) => void
  lockedAgentKind?: string
  presentationMode?: PresentationMode
  /**
   * The machine whose crews are listed. The order of the providers and the hidden models may also differ
   * between machines.
   */
  machineKey?: string
  optionScope?: ModelMenuOptionScope
  crewSection?: CrewMenuSection
  triggerAppearance?: TriggerAppearance
  /** The button's text if `triggerAppearance` is `label`. */
  triggerLabel?: string
  menuLabel?: string
  isDisabled?: boolean
  showFamilySelectionSummary?: boolean
  /** A new value opens the menu. */
  openSignal?: number
  onOpenChange?: (isOpen: boolean) => void
}
