import { detectClientPlatform, isStandaloneWebApp } from '../../runtime/values/platform.ts'

/**
 * Evaluated only once, because the browser doesn't report the page as an installed app while a video is in
 * full screen.
 */
const isOnHomeScreen = ['ios', 'android'].includes(detectClientPlatform()) && isStandaloneWebApp()

/**
 * Returns the storage for input that isn't sent or saved yet. The desktop's main window and a phone's home
 * screen app use localStorage, which also survives closing the program, because phones end programs in the
 * background. Browser tabs would share localStorage, so each tab uses sessionStorage, which only survives a
 * reload.
 */
export const typedStorage = (): Storage =>
  isOnHomeScreen || globalThis.quorvaneHost?.windowKind === 'main' ? localStorage : sessionStorage
