import { setTimeout as wait } from 'node:timers/promises'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import { HostError } from '../http/hostError.ts'
import { type ListeningPort, listListeningPorts } from './listeningPorts.ts'

const PATIENCE_MS = 4000

/** Asks the process that uses a port to exit, and returns whether it has stopped using the port. */
export async function closePort(wanted: ProcedurePayload<'closeLocalPort'>): Promise<{ closed: boolean }> {
  const holder = await findHolder(wanted)
  // The process that used the port may have exited, and another one may have its id now, so don't end it.
  if (!holder) return { closed: false }
  if (!canClose(holder)) {
    throw new HostError(
      403,
      'port_protected',
      "This process belongs to Quorvane or to another user, so it can't be closed here.",
    )
  }
  process.kill(wanted.pid, 'SIGTERM')
  const end = Date.now() + PATIENCE_MS
  while (Date.now() < end) {
    await wait(100)
    if (!(await findHolder(wanted))) return { closed: true }
  }
  return { closed: false }
}

/**
 * Whether the user may close the port here. Not if it belongs to the host or its parent process: agents and
 * terminals would end with them.
 */
export function canClose({ pid, processStartedAt, isOwn }: ListeningPort): boolean {
  return isOwn && Boolean(processStartedAt) && pid !== process.pid && pid !== process.ppid
}

async function findHolder(wanted: ProcedurePayload<'closeLocalPort'>): Promise<ListeningPort | undefined> {
  const ports = await listListeningPorts()
  return ports.find(
    ({ port, address, pid, processStartedAt }) =>
      port === wanted.port &&
      address === wanted.address &&
      pid === wanted.pid &&
      processStartedAt === wanted.processStartedAt,
  )
}
