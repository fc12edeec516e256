/* Exports only the functions that the app uses, so that the build can leave out the rest of this library. */
export { captureException, getCurrentScope, init, withScope } from '@sentry/browser'
