import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ThreadCommand } from '../../../contracts/records/threads/threadCommand.ts'
import { sendUntilReached } from '../outcomes/sendUntilReached.ts'
import { catalogHostAdapter } from './catalogHostAdapter.ts'
import { commitThreadEdit, type EditCallbacks } from './commitRowEdit.ts'

/**
 * Makes a change that another host owns: here at once, there by a command. False when this window owns the thread;
 * then nothing has been done.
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
    // Whoever deletes is waiting for the end of it.
    write: command.kind === 'delete' ? write : () => sendUntilReached(write),
    onSettled: unpin,
    ...callbacks,
  })
  return true
}
