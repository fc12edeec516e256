/*
 * Draws the server icon and, if a status is known, a colored dot at its lower right corner. The
 * dot and its wrapper are exported separately, so that other icons can carry the same status.
 */
import { Server } from 'lucide-react'
import type { ReactNode } from 'react'
import type { RemoteServerStatus } from '../../remote/servers/types.ts'
import { remoteServerStatusLabel } from './machineLabels.ts'

type IconProps = {
  /** If undefined, no status dot is shown. */
  status?: RemoteServerStatus | undefined
  className?: string | undefined
  dotClassName?: string | undefined
}

/**
 * `className` applies to the server symbol and `dotClassName` to the dot, so the two are sized
 * independently.
 */
export function RemoteServerIcon({ status, className = 'size-4', dotClassName }: IconProps) {
  return (
    <WithStatusDot status={status} dotClassName={dotClassName}>
      <Server aria-hidden className={`shrink-0 ${className}`} />
    </WithStatusDot>
  )
}

export function WithStatusDot({ status, dotClassName, children }: IconProps & { children: ReactNode }) {
  // Without a status the children are returned with no wrapper. With one, the wrapper must be
  // `relative`, because the dot is positioned against it.
  if (!status) return children
  return (
    <span className="relative inline-flex shrink-0">
      {children}
      <RemoteServerStatusDot
        status={status}
        sizeClassName={dotClassName}
        className="absolute -right-0.5 -bottom-0.5"
      />
    </span>
  )
}

/** The status "offline" is shown as a ring, so that it doesn't depend on color alone. */
const DOT_CLASS: Record<RemoteServerStatus, string> = {
  online: 'bg-success',
  connecting: 'bg-warning',
  error: 'bg-danger',
  offline: 'border border-muted bg-background',
}

type DotProps = { status: RemoteServerStatus; sizeClassName?: string | undefined; className?: string }

/**
 * `sizeClassName` replaces the default size instead of adding to it. An undefined value passed on
 * by `WithStatusDot` still gives the default.
 */
export function RemoteServerStatusDot({ status, sizeClassName = 'size-1.5', className = '' }: DotProps) {
  return (
    <span
      title={remoteServerStatusLabel(status)}
      className={`block shrink-0 rounded-full ${DOT_CLASS[status]} ${sizeClassName} ${className}`}
    />
  )
}
