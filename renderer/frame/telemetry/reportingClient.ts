/* What we use of the reporting client, so that the build can leave out the rest. */
export { captureException, getCurrentScope, init, withScope } from '@sentry/browser'
