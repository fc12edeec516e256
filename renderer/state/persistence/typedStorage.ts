import { detectClientPlatform, isStandaloneWebApp } from '../../runtime/values/platform.ts'

/** Asked once: a film in full screen isn't standalone. */
const isOnHomeScreen = ['ios', 'android'].includes(detectClientPlatform()) && isStandaloneWebApp()

/**
 * For what was typed and isn't sent or saved yet: it outlasts a reload, and a closed or killed program too on the desktop and
 * on a phone's home screen, where the main window is the same one each time and the system ends what isn't looked at. Tabs of
 * a browser share their local storage, so there each keeps its own.
 */
export const typedStorage = (): Storage =>
  isOnHomeScreen || globalThis.quorvaneHost?.windowKind === 'main' ? localStorage : sessionStorage
