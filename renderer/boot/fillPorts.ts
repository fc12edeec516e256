/*
 * Gives the runtime, hydration and settings code the functions it needs from other folders, by
 * writing them into port objects. Settings requests then go through the host bridge, while
 * translations, toasts and crash reports go to the frame. Loading the shared settings starts last,
 * after the settings port is filled.
 */
import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { ports as settingsPorts } from '../contracts/settings/ports.ts'
import { startSharedSettings } from '../contracts/settings/sharedSettingsStore.ts'
import { captureRendererException } from '../frame/telemetry/crashReporting.ts'
import { translateErrorMessage } from '../frame/text/describeError.ts'
import { t } from '../frame/text/t.ts'
import { toast } from '../frame/toast/toast.ts'
import { callHost, readBridge } from '../runtime/bridge.ts'
import { fillRuntimePorts } from '../runtime/ports.ts'
import { ensureDefaultWorkspaces } from '../remote/rows/ensureDefaultWorkspaces.ts'
import { remoteRouteHost } from '../remote/servers/routeHost.ts'
import { fillHydrationPorts } from '../state/hydration/ports.ts'
import { ensureThreadHistoryHydrated } from '../threads/history/hydration.ts'

/** Hands lower folders what they need of higher ones, before anything renders. */
export function fillPorts(): void {
  fillRuntimePorts({
    translate: t,
    translateErrorMessage,
    // Calls `danger` as a method of `toast` and passes on only the text.
    showDangerToast: (text) => toast.danger(text),
    captureException: captureRendererException,
    routeHost: remoteRouteHost,
  })
  fillHydrationPorts({ ensureDefaultWorkspaces, ensureThreadHistoryHydrated })
  // The three functions reach for the host when they are called, but `onSharedSettingsChanged` is
  // read once, here. A bridge that is installed later leaves it undefined.
  settingsPorts.settingsHost = {
    getSharedSettings: () => callHost('getSharedSettings'),
    setSharedSettings: (settings) => callHost('setSharedSettings', settings),
    setAgentSecretSetting: (secret) => callHost('setAgentSecretSetting', secret),
    onSharedSettingsChanged: readBridge()?.onSharedSettingsChanged,
  }
  // The store keeps its defaults and reads again later; the window works meanwhile.
  ignoreFailure(startSharedSettings())
}
