import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ThreadCommand } from '../../../contracts/records/threads/threadCommand.ts'
import { sendUntilReached } from '../outcomes/sendUntilReached.ts'
import { catalogHostAdapter } from './catalogHostAdapter.ts'
import { commitThreadEdit, type EditCallbacks } from './commitRowEdit.ts'

/**
 * Makes a change at once and sends it as a command to the host that stores the thread. Returns false, without
 * doing anything, if this window stores the thread itself.
 */
export function withHostThreadCommand(
  thread: Thread,
  commandFor: (hostThreadId: string) => ThreadCommand,
  change: () => void,
  callbacks: EditCallbacks = {},
): boolean {
  const host = catalogHostAdapter(thread)
  if (!host) return false
  const unpin = host.pinThread(thread.id)
  const command = commandFor(host.hostId)
  const commandId = crypto.randomUUID()
  const write = () => host.sendThreadCommand(command, { commandId })
  commitThreadEdit({
    row: thread,
    change,
    // Deletions aren't retried, because the user is waiting for the result.
    write: command.kind === 'delete' ? write : () => sendUntilReached(write),
    onSettled: unpin,
    ...callbacks,
  })
  return true
}
