import { Activity, type ReactNode, useState } from 'react'
import { useLinger } from '../../frame/util/useLinger.ts'

type Props = { visible: boolean; children: ReactNode }

const HIDE_DELAY_MS = 120

/** A closing panel stays on screen for a moment; then it rests with its state, and without its effects. */
export function PanelActivity({ visible, children }: Props) {
  const isShown = useLinger(visible, HIDE_DELAY_MS)
  return (
    <Activity mode={isShown ? 'visible' : 'hidden'}>
      <HoldChildrenWhileHidden visible={visible}>{children}</HoldChildrenWhileHidden>
    </Activity>
  )
}

/** What closes a panel often takes its content away as well: this keeps the last for the way out. */
export function HoldChildrenWhileHidden({ visible, children }: Props) {
  const [held, setHeld] = useState(visible ? children : null)
  if (visible && held !== children) setHeld(children)
  return visible ? children : held
}
