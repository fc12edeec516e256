/** The name under which the application store's record is kept. Part of stored data, so it never changes. */
export const APP_STORE_NAME = 'quorvane-app-v2'
export const APP_STORE_VERSION = 5
