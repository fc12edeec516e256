import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { DiffSource } from '../diff/buildReviewDiff.ts'

const REMOTE_TIMEOUT_MS = 10_000

/**
 * Loads a file's diff. The desktop app also loads the whole file, so that the user can unfold the lines
 * between hunks. A browser doesn't, because the file would have to cross the network.
 */
export async function loadGitFileDiff(request: ProcedurePayload<'getGitDiff'>): Promise<DiffSource> {
  if (!isRemoteHttpWebsocketTransport()) {
    const [{ diff }, contents] = await Promise.all([
      callHost('getGitDiff', request),
      callHost('getGitFileContent', request),
    ])
    return { diff, ...contents }
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(t('Timed out loading Git diff'))), REMOTE_TIMEOUT_MS)
  })
  return Promise.race([callHost('getGitDiff', request), timeout]).finally(() => clearTimeout(timer))
}
