import { startTransition } from 'react'
import type { TriggerAppearance } from './PickerTrigger.tsx'

/**
 * In a composer's bar the menu closes first, and what the pick changes is drawn after. Pickers that stand in a form
 * cannot wait: the next edit would start from the state before the pick, and undo it.
 */
export function deliverPick(appearance: TriggerAppearance | undefined, deliver: () => void): void {
  if ((appearance ?? 'composer') === 'composer') startTransition(deliver)
  else deliver()
}
