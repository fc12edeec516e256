/*
 * Shows a project's MCP servers, in the remote editor if a paired host owns the project and in the
 * local one otherwise. Both get the same list of projects, which the local editor turns into
 * sources for importing.
 */
import type { Project } from '../../contracts/records/projects/project.ts'
import { McpServersSettings } from '../../extensions/mcp/page/McpServersSettings.tsx'
import { RemoteMcpServersSettings } from '../../extensions/mcp/pairedHost/RemoteMcpServersSettings.tsx'
import { projectMcpSource, useMcpProjects, useUserMcpSource } from '../../extensions/mcp/useMcpSources.ts'
import { t } from '../../frame/text/t.ts'
import { remoteOwnerOf } from '../../runtime/values/remoteIds.ts'
import { SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { SettingScopeNote } from './SettingScopeNote.tsx'

export function ProjectMcpSection({ project }: { project: Project }) {
  const owner = remoteOwnerOf(project)
  const projects = useMcpProjects(project.remoteServerId)
  // The key remounts the local section for another project, so no state of the previous one is
  // carried over.
  return (
    <SettingsPage
      title={t('MCP servers')}
      description={t('Tools for agents in this project, in addition to those for all projects.')}
    >
      <SettingScopeNote projectId={project.id} scope="environment" />
      {owner ? (
        <RemoteMcpServersSettings connectionKey={owner.desktopId} workspace={project} projects={projects} />
      ) : (
        <LocalProjectMcpSection key={project.id} project={project} projects={projects} />
      )}
    </SettingsPage>
  )
}

/**
 * A component of its own, so that useUserMcpSource runs only for local projects. Hooks can't be
 * called in just one branch of ProjectMcpSection.
 */
function LocalProjectMcpSection({ project, projects }: { project: Project; projects: readonly Project[] }) {
  return (
    <McpServersSettings
      sources={{ user: useUserMcpSource(), workspace: projectMcpSource(project) }}
      defaultScope="workspace"
      importProjects={projects.map(projectMcpSource)}
    />
  )
}
