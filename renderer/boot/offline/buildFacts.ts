/*
 * Written into the worker when the client is built. Relative addresses count from the worker's folder.
 */

declare const __QUORVANE_BUILD_VERSION__: string
declare const __QUORVANE_STARTUP_ASSET_URLS__: readonly string[] | null
declare const __QUORVANE_NOTIFICATION_ICON__: string

export const BUILD_VERSION = __QUORVANE_BUILD_VERSION__
/** What the first paint needs. Without a list, the page itself tells. */
export const STARTUP_ASSETS = __QUORVANE_STARTUP_ASSET_URLS__
export const NOTIFICATION_ICON = __QUORVANE_NOTIFICATION_ICON__
