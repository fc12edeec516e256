import { type ReactNode, Suspense, useCallback, useEffect, useState } from 'react'
import { whenIdle } from '../../frame/util/whenIdle.ts'
import { DragArea, DragAreaContext } from './dragArea.ts'
import { PressKeeper } from './PressKeeper.tsx'

const LONGEST_WAIT_MS = 50

type Props = {
  preload: () => Promise<void>
  /** Of `DragDropProvider` and what it needs. */
  toolkit: (area: DragArea) => ReactNode
  children: ReactNode
}

/** Draws what can be dragged, and only then loads what drags it. */
export function LateDragArea({ preload, toolkit, children }: Props) {
  const [area] = useState(() => new DragArea())
  const [isLoaded, setLoaded] = useState(false)
  // React would show what it has waited for itself only when all else is drawn.
  const load = useCallback(() => {
    const end = () => setLoaded(true) // After a failure, too: drawing it reports that.
    void preload().then(end, end)
  }, [preload])
  useEffect(() => whenIdle(load, LONGEST_WAIT_MS), [load])
  return (
    <DragAreaContext value={area}>
      {children}
      {isLoaded ? <Suspense>{toolkit(area)}</Suspense> : <PressKeeper area={area} onPress={load} />}
    </DragAreaContext>
  )
}
