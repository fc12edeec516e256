/*
 * Gathers what the desktop shell reports about itself: contract versions, capabilities, platform,
 * and settings for telemetry. Capabilities are worked out once, when the module is loaded, while
 * the environment variables for telemetry are read on each call. The caller supplies only the
 * versions and the window kind that differ between uses.
 */
import { homedir } from 'node:os'
import { findExecutable } from '../host/agents/findExecutable.ts'
import { PROCEDURE_MAP_VERSION } from '../renderer/contracts/procedures/catalogue.ts'
import { DEFAULT_HOST_CAPABILITIES } from '../renderer/contracts/records/hosts/hostCapabilities.ts'
import { CLIENT_RUNTIME_VERSION } from '../renderer/contracts/shell/shellHost.ts'
import { HTTP_BRIDGE_VERSION } from '../renderer/contracts/wire/httpBridge.ts'
import { crashReceiver, forbidsTelemetry } from './system/crashDumps.ts'
import type { HostValues } from './preload/preloadValues.ts'

/**
 * The defaults come first, so that the entries after them win. An `ssh` that is installed later is
 * noticed only after a restart.
 */
export const SHELL_CAPABILITIES = {
  ...DEFAULT_HOST_CAPABILITIES,
  ssh: findExecutable('ssh', process.env.PATH ?? '') !== undefined,
  osNotifications: true,
  browserPanel: true,
}

export function hostValues(own: Pick<HostValues, 'appVersion' | 'engineVersion' | 'windowKind'>): HostValues {
  const { platform, arch, versions, env } = process
  // Platforms other than macOS and Windows are reported as Linux, so FreeBSD gives `linux`.
  return {
    ...own,
    clientRuntimeVersion: CLIENT_RUNTIME_VERSION,
    ipcProcedureMapVersion: PROCEDURE_MAP_VERSION,
    remoteHttpBridgeVersion: HTTP_BRIDGE_VERSION,
    hostCapabilities: SHELL_CAPABILITIES,
    platform: platform === 'darwin' || platform === 'win32' ? platform : 'linux',
    arch,
    homeDir: homedir(),
    shellVersion: own.appVersion,
    nodeVersion: versions.node,
    isDev: false,
    channel: 'stable',
    sentryEnabled: crashReceiver(env) !== '',
    crashReportsUrl: crashReceiver(env),
    posthogEnabled: true,
    posthogEnableDev: false,
    // These override the analytics address and key that the client was built with. If neither place has them,
    // the client sends no analytics.
    posthogHost: env.QUORVANE_ANALYTICS_URL ?? '',
    posthogKey: env.QUORVANE_ANALYTICS_KEY ?? '',
    telemetryHardDisabled: forbidsTelemetry(env),
  }
}
