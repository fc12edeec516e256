import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { MemoryStatus } from '../../contracts/records/extensions/memory.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readThreadMemoryStatus } from '../../extensions/memory/readThreadMemoryStatus.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { memoryStatusText } from './memoryStatusText.ts'

/** Reads the status when it mounts, which for a menu is each time it opens. */
export function useThreadMemoryMode(threadId: string | undefined) {
  const { enabled, learning } = useSharedSettingsStore((settings) => settings.memory)
  const setMemorySettings = useSharedSettingsStore((settings) => settings.setMemorySettings)
  const [remote] = useState(isRemoteHttpWebsocketTransport)
  const [loaded, setLoaded] = useState<{ threadId?: string; status: MemoryStatus }>()
  const status = loaded?.threadId === threadId ? loaded?.status : undefined

  useEffect(() => {
    if (remote) return undefined
    let isWanted = true
    ignoreFailure(
      readThreadMemoryStatus(threadId).then((read) => isWanted && setLoaded({ threadId, status: read })),
    )
    return () => void (isWanted = false)
  }, [threadId, remote])

  function setThreadMode(learns: boolean): void {
    if (!threadId || remote) return
    const mode = learns ? 'learn' : 'recall'
    callHost('memoryCommand', { action: 'thread-mode', threadId, mode }).then(
      () =>
        setLoaded((last) =>
          last?.threadId === threadId ? { threadId, status: { ...last.status, threadMode: mode } } : last,
        ),
      () => toast.danger(t("The thread's memory mode wasn't changed.")),
    )
  }

  const statusText = remote
    ? t('Memory is kept on the machine that runs the agent.')
    : memoryStatusText(status, enabled)
  return { enabled, learning, setMemorySettings, status, remote, statusText, setThreadMode }
}
