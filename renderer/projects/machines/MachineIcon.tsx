/*
 * Chooses the icon for a machine from its kind, and sets the default size and fixed width of the
 * local icons.
 */
import { Monitor, SquareTerminal } from 'lucide-react'
import type { Machine } from './machine.ts'
import { RemoteServerIcon } from './RemoteServerIcon.tsx'

type IconProps = { className?: string | undefined }

export function MachineIcon({ machine, className }: IconProps & { machine: Machine }) {
  if (machine.kind === 'local') return <ComputerIcon className={className} />
  if (machine.kind === 'local-wsl') return <WslIcon className={className} />
  // Reached by `remote` and `remote-wsl` alike, so a distribution on a paired machine shows that
  // machine's status instead of the terminal icon.
  return <RemoteServerIcon status={machine.status} className={className} />
}

export function ComputerIcon({ className = 'size-4' }: IconProps) {
  return <Monitor aria-hidden className={`shrink-0 ${className}`} />
}

export function WslIcon({ className = 'size-4' }: IconProps) {
  return <SquareTerminal aria-hidden className={`shrink-0 ${className}`} />
}
