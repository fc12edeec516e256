import { Activity, type ReactNode, useState } from 'react'
import { useLinger } from '../../frame/util/useLinger.ts'

type Props = { visible: boolean; children: ReactNode }

const HIDE_DELAY_MS = 120

/**
 * Keeps a closing panel visible for a moment. After that the panel is hidden, and keeps its state but not its
 * effects.
 */
export function PanelActivity({ visible, children }: Props) {
  const isShown = useLinger(visible, HIDE_DELAY_MS)
  return (
    <Activity mode={isShown ? 'visible' : 'hidden'}>
      <HoldChildrenWhileHidden visible={visible}>{children}</HoldChildrenWhileHidden>
    </Activity>
  )
}

/**
 * Keeps showing the last children of a closing panel. The caller often removes them together with the panel,
 * which would otherwise be empty while it closes.
 */
export function HoldChildrenWhileHidden({ visible, children }: Props) {
  const [held, setHeld] = useState(visible ? children : null)
  if (visible && held !== children) setHeld(children)
  return visible ? children : held
}
