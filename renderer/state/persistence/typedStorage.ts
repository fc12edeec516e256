import { detectClientPlatform, isStandaloneWebApp } from '../../runtime/values/platform.ts'

/**
 * Evaluated only once, because the browser doesn't report the page as an installed app while a video is in
 * full screen.
 */
const isOnHomeScreen = ['ios', 'android'].includes(detectClientPlatform()) && isStandaloneWebApp()

/**
 * The storage for input that isn't sent or saved yet. It survives a reload. On the desktop and in the home
 * screen app of a phone, it also survives closing the program: the main window is the same one each time, and
 * phones end programs in the background. Browser tabs share localStorage, so each tab uses sessionStorage
 * instead.
 */
export const typedStorage = (): Storage =>
  isOnHomeScreen || globalThis.quorvaneHost?.windowKind === 'main' ? localStorage : sessionStorage
