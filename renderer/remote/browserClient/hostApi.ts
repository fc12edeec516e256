import { readSettingsCopy } from '../../contracts/settings/settingsCopy.ts'
import type { HostBridge } from '../../runtime/bridge.ts'
import { detectDevicePlatform } from '../../runtime/values/platform.ts'
import { boundHost } from './boundHost.ts'
import { boundHostFunctions } from './boundHostFunctions.ts'
import { hostProcedures } from './hostProcedures.ts'
import { pageFunctions } from './pageFunctions.ts'
import { refusedFunctions, silentSubscriptions } from './absentFunctions.ts'

/**
 * Puts a bridge to the bound host where a desktop window has its shell's, so that screens call the same functions
 * everywhere. What a browser can't do is absent, or refuses in words. Stores and screens are loaded on the first call that
 * needs them: they read the client's runtime while they load, and that is installed after this.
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

    // The page itself keeps what concerns no host; the rest comes from the bound host when there is one.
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
