import { useShallow } from 'zustand/react/shallow'
import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { t } from '../../../frame/text/t.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { SettingScopeNote } from '../../../settings/project/SettingScopeNote.tsx'
import { SKILLS_ROWS } from '../../../settings/search/rows/extensions.ts'
import { anchorProps, SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { projectSettingsScopeId } from '../../../settings/widgets/scopeIds.ts'
import { useSettingsHostKey } from '../../../settings/widgets/usePairedHostSettingsView.ts'
import { SkillsSettings } from './SkillsSettings.tsx'

type Props = { connectionKey?: string | undefined; hostPlatform?: string | undefined }

export function SkillsSettingsSection({ connectionKey, hostPlatform }: Props) {
  const hostKey = useSettingsHostKey(connectionKey)
  return (
    <div {...anchorProps(SKILLS_ROWS.manage.anchor)}>
      <SettingsPage
        title={t('Skills')}
        description={t('Instructions that your agents follow when a task calls for them.')}
      >
        <SkillsSettings
          projects={useMachineProjects(hostKey)}
          connectionKey={hostKey}
          hostPlatform={hostPlatform}
        />
      </SettingsPage>
    </div>
  )
}

export function ProjectSkillsSection({ project }: { project: Project }) {
  const projects = useMachineProjects(project.remoteServerId)
  if (isHomeProject(project)) return null
  return (
    <SettingsPage
      title={t('Skills')}
      description={t('Instructions that agents follow when they work in this project.')}
    >
      <SettingScopeNote projectId={project.id} scope="environment" />
      <SkillsSettings
        projects={projects}
        connectionKey={project.remoteServerId}
        defaultDestinationId={projectSettingsScopeId(project.id)}
      />
    </SettingsPage>
  )
}

function useMachineProjects(hostKey: string | undefined): Project[] {
  return useAppStore(
    useShallow(({ projects }) =>
      projects.filter((project) => project.remoteServerId === hostKey && !isHomeProject(project)),
    ),
  )
}
