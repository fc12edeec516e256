import { createContext } from 'react'

/** True while the surrounding panel is closed or still opening. Heavy work should wait until it is open. */
export const PanelMotionContext = createContext(false)

/** False inside a panel that is mounted but not visible. */
export const PanelVisibleContext = createContext(true)

/**
 * False for a conversation that can't open panels beside it: in a separate window, in a side chat, or over a
 * pull request.
 */
export const HasSidePanelContext = createContext(true)
