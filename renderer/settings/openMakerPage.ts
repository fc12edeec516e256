/*
 * Has the host open a URL externally and ignores a failure.
 */
import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { callHost } from '../runtime/bridge.ts'

export function openMakerPage(url: string): void {
  ignoreFailure(callHost('openExternal', url))
}
