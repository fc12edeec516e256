/*
 * Renders the project choice of a schedule, offering home and the projects of the schedule's host.
 * The draft stores home as a `null` project but the select needs a string id, so the row converts
 * in both directions.
 */
import { House } from 'lucide-react'
import { HOME_PROJECT_ID, isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import type { SelectOption } from '../../../frame/controls/select/selectOption.ts'
import { t } from '../../../frame/text/t.ts'
import { ProjectLocationIcon } from '../../../projects/icons/ProjectIcon.tsx'
import { useProjectIconElement } from '../../../projects/icons/useProjectIconElement.tsx'
import { idOnHost, rowsOfHost, type ScheduleHostKey } from '../scheduleHost.ts'
import { SelectRow, type DraftProps } from './fields.tsx'
import { HOME_LABEL } from '../../../projects/projectLabel.ts'

type Props = DraftProps & { hostKey: ScheduleHostKey; projects: readonly Project[] }

export function ScheduleProjectRow({ draft, hostKey, projects, onChange }: Props) {
  const value = draft.projectId ?? HOME_PROJECT_ID
  const options: SelectOption[] = [
    { id: HOME_PROJECT_ID, label: t(HOME_LABEL), icon: <House /> },
    ...rowsOfHost(projects, hostKey)
      .filter((project) => !isHomeProject(project))
      .map(toOption),
  ]
  // Without this entry, a draft whose project isn't in the list would have no option for its
  // value. It goes away once another project is chosen, because the list is rebuilt on each
  // render.
  if (!options.some(({ id }) => id === value)) options.push({ id: value, label: t('Unavailable project') })
  // Choosing a project also clears the heartbeat thread, which belonged to the former choice.
  return (
    <SelectRow
      label={t('Project')}
      options={options}
      value={value}
      onChange={(id) =>
        onChange({ projectId: id === HOME_PROJECT_ID ? null : id, heartbeatTargetThreadId: '' })
      }
    />
  )
}

function toOption(project: Project): SelectOption {
  const { name, location } = project
  const detail = location.kind === 'wsl' ? `${location.distro}: ${location.linuxPath}` : location.path
  return { id: idOnHost(project), label: name, detail, icon: <OptionIcon project={project} /> }
}

/**
 * A component of its own, because `toOption` runs in a loop over the projects, where a hook can't
 * be called.
 */
function OptionIcon({ project }: { project: Project }) {
  return useProjectIconElement(project) ?? <ProjectLocationIcon location={project.location} />
}
