/*
 * Shows a terminal icon for a host reached over SSH and a server icon for any other transport,
 * including none.
 */
import { Server, SquareTerminal } from 'lucide-react'
import type { RemoteServer } from '../../../remote/servers/types.ts'

export function ServerTransportIcon({ server }: { server: RemoteServer }) {
  const Icon = server.transport?.kind === 'ssh' ? SquareTerminal : Server
  return <Icon aria-hidden className="size-4 shrink-0 text-muted" />
}
