/*
 * Combines the memory settings, which belong to a host, with the status of one thread, which is
 * loaded only where the agent runs on this machine. Setters write to the shared settings, to a
 * paired host or to the thread's mode, and the status text follows from the same state.
 */
import { useState } from 'react'
import { type MemorySettings, MemorySettingsSchema } from '../../contracts/settings/settingsGroups.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readThreadMemoryStatus } from '../../extensions/memory/readThreadMemoryStatus.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { updateHostSettings, useHostSetting } from '../../remote/settings/hostSettings.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { memoryStatusText } from './memoryStatusText.ts'

/**
 * Returns the memory settings for a thread, and functions that change them. `hostKey` identifies the paired
 * host on which the agent runs. The mode of a single thread can only be changed on the machine that runs the
 * agent.
 */
export function useThreadMemoryMode(threadId: string | undefined, hostKey: string | undefined) {
  const { enabled, learning } = useHostSetting(hostKey, 'memory')
  // Passed as an initializer, so the check runs once per mount.
  const [isInBrowser] = useState(isRemoteHttpWebsocketTransport)
  const remote = isInBrowser || hostKey !== undefined
  // For a remote agent the key is `false` and `status` stays undefined.
  const { value: status, change } = useLoaded(!remote && [threadId], () => readThreadMemoryStatus(threadId))

  function setMemorySettings(patch: Partial<MemorySettings>): void {
    if (!hostKey) return useSharedSettingsStore.getState().setMemorySettings(patch)
    // Merges the patch into the host's current settings, so changing `enabled` keeps `learning`. A
    // host without memory settings starts from what the schema makes of an empty object.
    updateHostSettings(hostKey, ({ memory }) => ({
      memory: { ...MemorySettingsSchema.parse(memory ?? {}), ...patch },
    })).catch((error: unknown) => showFailure(error, { title: t("The setting wasn't saved.") }))
  }

  function setThreadMode(learns: boolean): void {
    if (!threadId || remote) return
    const mode = learns ? 'learn' : 'recall'
    // The shown mode changes only after the host has accepted the command, so a failure needs no
    // rollback.
    callHost('memoryCommand', { action: 'thread-mode', threadId, mode }).then(
      () => change((last) => ({ ...last, threadMode: mode })),
      (error) => showFailure(error, { title: t("The thread's memory mode wasn't changed.") }),
    )
  }

  const statusText = remote
    ? t('Memory is kept on the machine that runs the agent.')
    : memoryStatusText(status, enabled)
  return { enabled, learning, setMemorySettings, status, remote, statusText, setThreadMode }
}
