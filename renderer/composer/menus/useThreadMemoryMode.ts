import { useState } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readThreadMemoryStatus } from '../../extensions/memory/readThreadMemoryStatus.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { memoryStatusText } from './memoryStatusText.ts'

/** Reads the status when it mounts, which for a menu is each time it opens. */
export function useThreadMemoryMode(threadId: string | undefined) {
  const { enabled, learning } = useSharedSettingsStore((settings) => settings.memory)
  const setMemorySettings = useSharedSettingsStore((settings) => settings.setMemorySettings)
  const [remote] = useState(isRemoteHttpWebsocketTransport)
  const { value: status, change } = useLoaded(!remote && [threadId], () => readThreadMemoryStatus(threadId))

  function setThreadMode(learns: boolean): void {
    if (!threadId || remote) return
    const mode = learns ? 'learn' : 'recall'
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
