/*
 * Shows at most one notice above a terminal, chosen from the session's status and any recorded
 * failure to start its shell. A recorded failure comes first, and `chooseNotice` ranks the
 * remaining states. Nothing is drawn when no state needs a notice.
 */
import { useStore } from 'zustand'
import { type Message, msg, t } from '../../frame/text/t.ts'
import { useHasLasted } from '../../frame/util/useHasLasted.ts'
import { useFailedStarts } from '../shell/shellStartRecords.ts'
import type { TerminalSession, TerminalSessionStatus } from './TerminalSession.ts'

/**
 * How long the connection must be lost before the banner says so, because most connections are restored
 * sooner.
 */
const RECONNECT_PATIENCE_MS = 1500

export function TerminalStatusBanner({
  terminalId,
  session,
  awaitingStart,
}: {
  terminalId: string
  session: TerminalSession
  awaitingStart: boolean
}) {
  const status = useStore(session.status)
  const isDisconnected = useHasLasted(status.isDisconnected, RECONNECT_PATIENCE_MS)
  const failedStart = useFailedStarts((reasons) => reasons[terminalId])
  // A recorded failure is hidden once the terminal has started without an error. Its text is shown
  // as it is, while the other notices go through `t`.
  const notice =
    failedStart && (!status.hasStarted || status.error)
      ? { text: failedStart, isWarning: true }
      : translated(chooseNotice({ ...status, isDisconnected }, awaitingStart))
  if (!notice) return null
  const tone = notice.isWarning ? 'bg-warning-soft text-foreground' : 'bg-content-fill text-muted'
  return (
    <div role="status" className="absolute inset-x-0 top-0 z-10 bg-content text-xs">
      <p className={`px-3 py-1.5 ${tone}`}>{notice.text}</p>
    </div>
  )
}

const translated = (notice: ReturnType<typeof chooseNotice>) => notice && { ...notice, text: t(notice.text) }

/**
 * The first match wins, so the order is the priority. Lost input comes first, because the user
 * must know that their typing had no effect, even while the terminal reconnects.
 */
function chooseNotice(
  { inputFailed, inputRefused, error, hasStarted, isDisconnected }: TerminalSessionStatus,
  awaitingStart: boolean,
): { text: Message; isWarning?: true } | undefined {
  if (inputFailed)
    return {
      text: msg("Your input didn't reach the terminal. You can type again once it has reconnected."),
      isWarning: true,
    }
  if (inputRefused) return { text: msg('This device has view-only access.') }
  // Before the shell exists, `not-found` is expected and counts as starting. Other errors, such as
  // `forbidden`, fall through to their own notices.
  if (awaitingStart && !hasStarted && (!error || error.code === 'not-found'))
    return { text: msg('Starting the terminal…') }
  // A retryable error shows this at once, while a lost connection must first outlast the delay.
  if (isDisconnected || error?.retryable) return { text: msg('Reconnecting to the terminal…') }
  if (!error) return undefined
  if (error.code === 'forbidden')
    return { text: msg("This device isn't allowed to see terminals."), isWarning: true }
  return { text: msg("This terminal isn't available. Close it and open a new one."), isWarning: true }
}
