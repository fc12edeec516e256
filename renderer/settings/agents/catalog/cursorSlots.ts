/*
 * Describes Cursor's two programs, ACP and SDK, in the form that the shared slot functions read.
 * Since `unifiedAgent` isn't set, `slotInstallOptions` lists the bundle and then each program
 * alone if both are missing.
 */
import {
  canUpdateCursorSdk,
  CURSOR_SDK_PACKAGE,
  cursorInstallCommand,
  cursorRuntimeStatus,
  cursorSdkUpdateCommand,
} from '../../../composer/providers/cursor/cursorPackages.ts'
import { msg } from '../../../frame/text/t.ts'
import { type AgentRuntimeSlots, installSourceLabel } from './runtimeSlots.ts'

export const CURSOR_RUNTIME_SLOTS: AgentRuntimeSlots = {
  runtimes: [
    {
      id: 'acp',
      badge: 'ACP',
      installedTag: msg('ACP installed'),
      notInstalledTag: msg('ACP not installed'),
      installLabel: msg('Install ACP'),
      installCommand: (project) => cursorInstallCommand('acp', project),
      // Returns an object in every case, so `slotState` doesn't fall back to
      // `status.runtimeVariants`.
      detect(status) {
        const { acpInstalled, acpVersion } = cursorRuntimeStatus(status)
        return { installed: acpInstalled, version: acpVersion }
      },
    },
    {
      id: 'sdk',
      chosenBy: 'structuredRuntime',
      badge: 'SDK',
      installedTag: msg('SDK installed'),
      notInstalledTag: msg('SDK not installed'),
      installLabel: msg('Install SDK'),
      installCommand: (project) => cursorInstallCommand('sdk', project),
      // Also passes on the source, which `sourceLabel` turns into text: `global-npm` gives a
      // summary such as `SDK v1.2.0 (global npm)`.
      detect(status) {
        const { sdkInstalled, sdkVersion, sdkInstallationSource } = cursorRuntimeStatus(status)
        return { installed: sdkInstalled, version: sdkVersion, installationSource: sdkInstallationSource }
      },
      sourceLabel: installSourceLabel,
      update: {
        actionLabel: msg('Update Cursor SDK'),
        updatedToast: msg('Cursor SDK updated to v{nextVersion}.'),
        upToDateToast: msg('Cursor SDK is already up to date.'),
        canUpdate: canUpdateCursorSdk,
        command: cursorSdkUpdateCommand,
        npmPackage: CURSOR_SDK_PACKAGE,
      },
    },
  ],
  bundle: {
    id: 'both',
    installLabel: msg('Install ACP and SDK'),
    // Not offered on a host whose `unusedSettings` include `structuredRuntime`: the SDK is then
    // left out, so at most one of the two programs counts as missing.
    installCommand: (project) => cursorInstallCommand('both', project),
  },
}
