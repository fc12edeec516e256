import { createContext, use } from 'react'

/** True while the panel around is closed or still opening: heavy work waits until it stands. */
export const PanelMotionContext = createContext(false)
export const usePanelInMotion = (): boolean => use(PanelMotionContext)

/** False inside a panel that is mounted, but out of sight. */
export const PanelVisibleContext = createContext(true)
