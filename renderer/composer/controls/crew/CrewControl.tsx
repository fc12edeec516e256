import type { CollapsibleLabelProps } from '../../../agents/controls/PickerTrigger.tsx'
import { notBuiltView } from '../../../contracts/notBuilt.ts'
import type { CrewRosterModel } from '../../types.ts'

export type CrewControlProps = CollapsibleLabelProps & {
  model: CrewRosterModel
  isDisabled?: boolean
  openSignal?: number
  onOpenChange?: (isOpen: boolean) => void
}

export const CrewControl = notBuiltView<CrewControlProps>('crew control')
