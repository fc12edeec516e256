import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { runKeyedAction } from '../remote/keyedActions.ts'
import { callHost } from '../runtime/bridge.ts'

/** Both actions share one key, so that they never run at the same time. */
export const BROWSER_WINDOW_ACTION = 'browser:window'

/** Moves the browser into its own window, or focuses that window if it exists. */
export function extractBrowserToWindow(): void {
  ignoreFailure(runKeyedAction(BROWSER_WINDOW_ACTION, () => callHost('browserExtractToWindow')))
}

export function injectBrowserToMain(): void {
  ignoreFailure(runKeyedAction(BROWSER_WINDOW_ACTION, () => callHost('browserInjectToMain')))
}
