import { useState } from 'react'
import { useOnlineGeneration } from '../../remote/servers/useOnlineGeneration.ts'
import { useThread } from '../../state/selectors/records.ts'

/**
 * Returns whether a preview has failed, and a function that marks it as failed. The mark is removed when the
 * host disconnects or comes back, because the connection may have been the reason.
 */
export function useFailedPreview(preview: string, threadId = ''): [boolean, () => void] {
  const connection = useOnlineGeneration(useThread(threadId)?.remoteServerId)
  const [lastConnection, setLastConnection] = useState(connection)
  const [failed, setFailed] = useState<string>()
  if (connection !== lastConnection) {
    setLastConnection(connection)
    setFailed(undefined)
  }
  return [failed === preview, () => setFailed(preview)]
}
