import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { ports as settingsPorts } from '../contracts/settings/ports.ts'
import { startSharedSettings } from '../contracts/settings/sharedSettingsStore.ts'
import { readStoredFlag } from '../contracts/settings/storedValues.ts'
import { startDraftStorage } from '../threads/submissions/startDraftStorage.ts'
import { keepUnsavedText } from '../files/editor/keepUnsavedText.ts'
import { t } from '../frame/text/t.ts'
import { showFailure } from '../frame/toast/showFailure.ts'
import { agreeToPrograms } from '../git/repositoryPrograms.tsx'
import { fillRemotePorts } from '../remote/fillRemotePorts.ts'
import { startRemoteHosts } from '../remote/startRemoteHosts.ts'
import { askAfterRefusal, callHost, readBridge } from '../runtime/bridge.ts'
import { startThreadActions } from '../threads/actions/startThreadActions.ts'

/**
 * Connects the folders of the client before anything renders. To avoid import cycles, a folder declares in
 * its `ports.ts` which functions it needs from other folders. They are set here, directly or by a function of
 * the other folder. If one isn't set, the window doesn't have that feature.
 */
export function startFolders(): void {
  settingsPorts.settingsHost = {
    getSharedSettings: () => callHost('getSharedSettings'),
    setSharedSettings: (settings) => callHost('setSharedSettings', settings),
    reportRefusal: (error) => showFailure(error, { title: t("The setting wasn't saved.") }),
    setAgentSecretSetting: (secret) => callHost('setAgentSecretSetting', secret),
    onSharedSettingsChanged: readBridge()?.onSharedSettingsChanged,
  }
  fillRemotePorts()
  startDraftStorage()
  startThreadActions()
  keepUnsavedText()
  askAfterRefusal(agreeToPrograms)

  // The settings and the connections to remote hosts use the functions that are set above, so start them
  // last. Until the settings have been read, they have their default values.
  ignoreFailure(startSharedSettings())
  startRemoteHosts()
  // Only the main window syncs the agents' memory, because one window is enough for that.
  if ((readBridge()?.windowKind ?? 'main') === 'main') {
    ignoreFailure(
      import('../extensions/memory/sync/startMemorySyncScheduler.ts').then((memory) =>
        memory.startMemorySyncScheduler(),
      ),
    )
  }
  if (readStoredFlag('quorvane-perf-diagnostics', false)) {
    ignoreFailure(
      import('../shell/perf/installPerfDiagnostics.ts').then((perf) => perf.installPerfDiagnostics()),
    )
  }
}
