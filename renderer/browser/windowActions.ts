import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { runKeyedAction } from '../remote/keyedActions.ts'
import { callHost } from '../runtime/bridge.ts'

/** The key for moving the browser to its own window and back. Actions with the same key never run at once. */
export const BROWSER_WINDOW_ACTION = 'browser:window'

/** Moves the browser into its own window, or focuses that window if it exists. */
export function extractBrowserToWindow(): void {
  ignoreFailure(runKeyedAction(BROWSER_WINDOW_ACTION, () => callHost('browserExtractToWindow')))
}

export function injectBrowserToMain(): void {
  ignoreFailure(runKeyedAction(BROWSER_WINDOW_ACTION, () => callHost('browserInjectToMain')))
}
