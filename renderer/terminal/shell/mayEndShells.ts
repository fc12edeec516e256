import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { abortableDelay } from '../../runtime/client/abort.ts'
import { callHost } from '../../runtime/bridge.ts'

/** The timeout for the host's answer. After that, the user is asked without naming the program. */
const PATIENCE_MS = 1_500

/**
 * Asks the user for confirmation if a program such as a server is running, because it would end with its
 * shell. Also asks if the host doesn't say whether one is.
 */
export async function mayEndShells(shellIds: readonly (string | undefined)[]): Promise<boolean> {
  const ids = shellIds.filter((id) => id !== undefined)
  const programs = (await Promise.all(ids.map(readProgram))).filter((program) => program !== null)
  if (programs.length === 0) return true
  const program = programs.find(Boolean)
  return askToConfirm({
    title: t('Close this terminal?'),
    body: program
      ? t('"{program}" is still running and will be stopped.', { program })
      : programs.includes('')
        ? t('A program is still running and will be stopped.')
        : t("The host isn't responding. If a program is still running, it will be stopped."),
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
