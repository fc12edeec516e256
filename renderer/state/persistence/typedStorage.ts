import { detectClientPlatform, isStandaloneWebApp } from '../../runtime/values/platform.ts'

/**
 * Evaluated only once, because the browser doesn't report the page as an installed app while a video is in
 * full screen.
 */
const isOnHomeScreen = ['ios', 'android'].includes(detectClientPlatform()) && isStandaloneWebApp()

/**
 * Returns the storage for input that isn't sent or saved yet. Browser tabs use sessionStorage, which survives
 * a reload and isn't shared between tabs. The desktop's main window and a phone's home screen app use
 * localStorage, so that the input also survives when the app is closed. Phones close apps in the background.
 */
export const typedStorage = (): Storage =>
  isOnHomeScreen || globalThis.quorvaneHost?.windowKind === 'main' ? localStorage : sessionStorage
