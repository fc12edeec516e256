import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { abortableDelay } from '../../runtime/client/abort.ts'
import { callHost } from '../../runtime/bridge.ts'

/** The timeout for the host's answer. Users must be able to close a tab while its host is offline. */
const PATIENCE_MS = 1_500

/**
 * Asks the user for confirmation if a program such as a server is running, because it would end with its
 * shell.
 */
export async function mayEndShells(shellIds: readonly (string | undefined)[]): Promise<boolean> {
  const ids = shellIds.filter((id) => id !== undefined)
  const programs = await Promise.all(ids.map(readProgram))
  const program = programs.find((name) => typeof name === 'string')
  if (program === undefined) return true
  return askToConfirm({
    title: t('Close this terminal?'),
    body: program
      ? t('"{program}" is still running and will be stopped.', { program })
      : t('A program is still running and will be stopped.'),
    confirmLabel: t('Close'),
  })
}

/**
 * Whether nothing runs in these shells, so that they can be closed without asking the user. False if the host
 * doesn't say so in time.
 */
export async function areShellsIdle(shellIds: readonly (string | undefined)[]): Promise<boolean> {
  const ids = shellIds.filter((id) => id !== undefined)
  return (await Promise.all(ids.map(readProgram))).every((program) => program === null)
}

/**
 * Returns the name of the program that is running in a terminal, or null if there is none. Undefined if the
 * host doesn't answer in time or doesn't support the request.
 */
export async function readProgram(threadId: string): Promise<string | null | undefined> {
  const isAnswered = new AbortController()
  const answer = callHost('readTerminalProgram', { threadId }).catch(() => undefined)
  const silence = abortableDelay(PATIENCE_MS, isAnswered.signal).then(
    () => undefined,
    () => undefined,
  )
  return Promise.race([answer, silence]).finally(() => isAnswered.abort())
}
