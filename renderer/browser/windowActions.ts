import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { runKeyedAction } from '../remote/keyedActions.ts'
import { callHost } from '../runtime/bridge.ts'

/** One key for both: the browser never leaves and returns at once. */
export const BROWSER_WINDOW_ACTION = 'browser:window'

/** Moves the browser into a window of its own, or brings that to the front. */
export function extractBrowserToWindow(): void {
  ignoreFailure(runKeyedAction(BROWSER_WINDOW_ACTION, () => callHost('browserExtractToWindow')))
}

export function injectBrowserToMain(): void {
  ignoreFailure(runKeyedAction(BROWSER_WINDOW_ACTION, () => callHost('browserInjectToMain')))
}
