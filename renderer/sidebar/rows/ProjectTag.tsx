/*
 * Draws a compact label for one project: its icon, its name and marks for the machine it lives on.
 */
import type { Project } from '../../contracts/records/projects/project.ts'
import { ProjectIcon, RemoteServerChip } from '../../projects/icons/ProjectIcon.tsx'
import { projectLabel } from '../../projects/projectLabel.ts'
import { WslIcon } from '../../projects/machines/MachineIcon.tsx'
import { useProjectRemoteInfo } from '../../projects/machines/useProjectMachines.ts'

/** Shows the project of a row, in lists that mix several projects. */
export function ProjectTag({ project, inline }: { project: Project; inline?: boolean }) {
  // One lookup feeds both the icon and the server chip, so the two agree.
  const remote = useProjectRemoteInfo(project)
  // Inline tags have a capped width, while others grow to fill their line. `min-w-0` lets the name
  // shrink and be cut off.
  return (
    <span className={`flex min-w-0 items-center gap-1 ${inline ? 'max-w-36' : 'flex-1'}`}>
      <ProjectIcon project={project} remote={remote} showEnvironment={false} className="size-3 shrink-0" />
      <span className="me-1 truncate">{projectLabel(project)}</span>
      <RemoteServerChip info={remote} size="xs" />
      {project.location.kind === 'wsl' && <WslIcon className="size-3" />}
    </span>
  )
}
