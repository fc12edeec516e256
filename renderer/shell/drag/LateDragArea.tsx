import { type ReactNode, Suspense, useCallback, useEffect, useState } from 'react'
import { whenIdle } from '../../frame/util/whenIdle.ts'
import { DragArea, DragAreaContext } from './dragArea.ts'
import { PressKeeper } from './PressKeeper.tsx'

const LONGEST_WAIT_MS = 50

type Props = {
  preload: () => Promise<void>
  /** Renders the drag library's `DragDropProvider` and everything that it needs. */
  toolkit: (area: DragArea) => ReactNode
  children: ReactNode
}

/** Renders draggable content first, and loads the drag library afterwards. */
export function LateDragArea({ preload, toolkit, children }: Props) {
  const [area] = useState(() => new DragArea())
  const [isLoaded, setLoaded] = useState(false)
  // Load the drag library before rendering its component. Otherwise, React would wait for the library, and
  // render the component only after everything else.
  const load = useCallback(() => {
    const end = () => setLoaded(true) // Also after a failure, because rendering reports it.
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
