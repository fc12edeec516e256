import { readSettingsCopy } from '../../contracts/settings/settingsCopy.ts'
import type { HostBridge } from '../../runtime/bridge.ts'
import { detectDevicePlatform } from '../../runtime/values/platform.ts'
import { boundHost } from './boundHost.ts'
import { boundHostFunctions } from './boundHostFunctions.ts'
import { hostProcedures } from './hostProcedures.ts'
import { pageFunctions } from './pageFunctions.ts'
import { refusedFunctions, silentSubscriptions } from './absentFunctions.ts'

/**
 * Lets views call the same functions in a browser as in the desktop app. Here, the page's host carries them
 * out instead of the desktop shell. Functions that a browser doesn't support are missing or reject with an
 * explanation.
 *
 * The functions import stores and views only when they are called: these modules read the client runtime
 * while loading, and it is installed after this bridge.
 */
export function installRemoteBridge({
  hostSettingsWriteThrough,
}: {
  hostSettingsWriteThrough: boolean
}): void {
  const bridge: HostBridge = {
    ...hostProcedures(),
    ...silentSubscriptions,
    ...refusedFunctions,
    ...pageFunctions,
    ...boundHostFunctions,

    // The page itself stores the settings that don't concern a host. The others come from its host.
    getSharedSettings: async () => readSettingsCopy(),
    setSharedSettings: async (change) => {
      if (!hostSettingsWriteThrough) return
      const { pushDesktopSettings } = await import('./settingsMirror.ts')
      pushDesktopSettings(boundHost()?.client, change)
    },

    get platform() {
      return platformOf(boundHost()?.platform)
    },
    get appVersion() {
      return boundHost()?.appVersion ?? '0.0.0'
    },
    arch: 'web',
    windowKind: 'main',
    channel: 'stable',
    isDev: false,
    sentryEnabled: false,
    posthogEnabled: false,
    posthogEnableDev: false,
    posthogHost: '',
    posthogKey: '',
  }
  globalThis.quorvane = bridge
}

function platformOf(hostPlatform: string | undefined): 'win32' | 'darwin' | 'linux' {
  if (hostPlatform === 'win32' || hostPlatform === 'darwin' || hostPlatform === 'linux') return hostPlatform
  return detectDevicePlatform()
}
