import { createContext } from 'react'

/** True while the panel around is closed or still opening: heavy work waits until it stands. */
export const PanelMotionContext = createContext(false)

/** False inside a panel that is mounted, but out of sight. */
export const PanelVisibleContext = createContext(true)

/** False for a conversation beside which no panel opens: in a window of its own, as a side chat, over a pull request. */
export const HasSidePanelContext = createContext(true)
