import { createContext } from 'react'

/** True while the panel around is closed or still opening: heavy work waits until it stands. */
export const PanelMotionContext = createContext(false)

/** False inside a panel that is mounted, but out of sight. */
export const PanelVisibleContext = createContext(true)
