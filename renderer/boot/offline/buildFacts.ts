/*
 * Values that are written into the service worker at build time. Relative addresses start at the worker's
 * folder.
 */

declare const __QUORVANE_BUILD_VERSION__: string
declare const __QUORVANE_STARTUP_ASSET_URLS__: readonly string[] | null
declare const __QUORVANE_NOTIFICATION_ICON__: string

export const BUILD_VERSION = __QUORVANE_BUILD_VERSION__
/**
 * The files that the client needs at the start and while the host can't be reached. If the build has no such
 * list, the worker finds them in the page.
 */
export const STARTUP_ASSETS = __QUORVANE_STARTUP_ASSET_URLS__
export const NOTIFICATION_ICON = __QUORVANE_NOTIFICATION_ICON__
