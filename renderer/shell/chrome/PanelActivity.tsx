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

/** Renders the last children while hidden, because closing a panel often also removes its content. */
export function HoldChildrenWhileHidden({ visible, children }: Props) {
  const [held, setHeld] = useState(visible ? children : null)
  if (visible && held !== children) setHeld(children)
  return visible ? children : held
}
