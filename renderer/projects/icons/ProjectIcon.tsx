/*
 * Chooses the icon for a project and adds the state of its machine where that is useful.
 * `ProjectIcon` tries a custom icon first, then the home icon, then the machine's status icon, and
 * finally an icon for the kind of location. The chip and the status icon can also be used alone,
 * and they share the rule for which status to show.
 */
import { Folder, House } from 'lucide-react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { isHostWorthNaming, type ProjectRemoteInfo } from '../machines/machine.ts'
import { ComputerIcon, WslIcon } from '../machines/MachineIcon.tsx'
import { RemoteServerIcon, WithStatusDot } from '../machines/RemoteServerIcon.tsx'
import { useProjectIconElement } from './useProjectIconElement.tsx'

export type ProjectIconProps = {
  project: Project
  remote: ProjectRemoteInfo
  className?: string
  /** Set to false if a label beside the icon already shows the machine. */
  showEnvironment?: boolean
}

export function ProjectIcon({
  project,
  remote,
  className = 'size-4',
  showEnvironment = true,
}: ProjectIconProps) {
  // A hook, so it has to run before the early returns below.
  const custom = useProjectIconElement(project, className)
  const isHostShown = showEnvironment && isHostWorthNaming(remote)
  // A custom icon wins even for the home project. It can't show the machine by its shape, so the
  // machine's status is added as a dot, or left undefined if the host isn't shown.
  if (custom)
    return <WithStatusDot status={isHostShown ? shownStatus(remote) : undefined}>{custom}</WithStatusDot>
  if (isHomeProject(project)) return <House aria-hidden className={`shrink-0 ${className}`} />
  // A label already names the machine, so even a WSL or Windows project gets the plain folder
  // here.
  if (!showEnvironment) return <Folder aria-hidden className={`shrink-0 ${className}`} />
  if (isHostShown) return <ProjectRemoteStatusIcon info={remote} className={className} />
  return <ProjectLocationIcon location={project.location} className={className} />
}

export function ProjectLocationIcon({
  location,
  className = 'size-4',
}: {
  location: ProjectLocation
  className?: string
}) {
  // Location kinds other than WSL and Windows, such as `posix`, fall through to the folder.
  if (location.kind === 'wsl') return <WslIcon className={className} />
  if (location.kind === 'windows') return <ComputerIcon className={className} />
  return <Folder aria-hidden className={`shrink-0 ${className}`} />
}

type StatusIconProps = { info: ProjectRemoteInfo; className?: string; dotClassName?: string }

/**
 * Renders nothing for a project that isn't remote, so callers needn't check first.
 */
export function ProjectRemoteStatusIcon({ info, ...look }: StatusIconProps) {
  return info.isRemote ? <RemoteServerIcon status={shownStatus(info)} {...look} /> : null
}

const CHIP_NAME_CLASS = {
  xs: 'max-w-16 text-xs',
  sm: 'max-w-24 text-xs',
  /** Shows as much of the name as fits. Names often differ only at their end, and touch screens show no tooltip. */
  full: 'text-xs',
}

export function RemoteServerChip({
  info,
  size = 'sm',
}: {
  info: ProjectRemoteInfo
  size?: keyof typeof CHIP_NAME_CLASS
}) {
  // Hosts not worth naming get no chip, by the same test that `ProjectIcon` uses.
  if (!isHostWorthNaming(info)) return null
  return (
    <span className="inline-flex min-w-0 items-center gap-1 text-muted">
      <ProjectRemoteStatusIcon info={info} className="size-3.5" />
      <span title={info.serverName} className={`truncate ${CHIP_NAME_CLASS[size]}`}>
        {info.serverName}
      </span>
    </span>
  )
}

/**
 * Returns the status to show. Undefined for a machine that isn't paired with this client, because its status
 * is unknown.
 */
const shownStatus = ({ serverName, status }: ProjectRemoteInfo) =>
  serverName ? (status ?? 'offline') : undefined
