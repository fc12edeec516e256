import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { abortableDelay } from '../../runtime/client/abort.ts'
import { callHost } from '../../runtime/bridge.ts'

/** A host that is away must not keep a tab open. */
const PATIENCE_MS = 1_500

/** Asks the user first where a program runs, such as a server: it would end with its shell. */
export async function mayEndShells(shellIds: readonly (string | undefined)[]): Promise<boolean> {
  const ids = shellIds.filter((id) => id !== undefined)
  const programs = await Promise.all(ids.map(readProgram))
  const program = programs.find((name) => name !== null)
  if (program === undefined) return true
  return askToConfirm({
    title: t('Close this terminal?'),
    body: program
      ? t('"{program}" still runs in it, and would be stopped.', { program })
      : t('A program still runs in it, and would be stopped.'),
    confirmLabel: t('Close'),
  })
}

/** None where the host is too old to tell. */
async function readProgram(threadId: string): Promise<string | null> {
  const isAnswered = new AbortController()
  const answer = callHost('readTerminalProgram', { threadId }).catch(() => null)
  const silence = abortableDelay(PATIENCE_MS, isAnswered.signal).then(
    () => null,
    () => null,
  )
  return Promise.race([answer, silence]).finally(() => isAnswered.abort())
}
