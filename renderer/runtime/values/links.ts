import { callHost } from '../bridge.ts'
import { isBrowserHost } from '../clientRuntime.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'

/** For links whose opening nobody waits for: a failure is told by a toast. */
export function openExternalWithToast(url: string): void {
  callHost('openExternal', url).catch(showFailure)
}

/** Always the user's own browser: inside the desktop shell, `openExternal` may open a tab of the app. */
export async function openSystemBrowserUrl(url: string): Promise<void> {
  await callHost(isBrowserHost() ? 'openExternal' : 'openExternalNative', url)
}
