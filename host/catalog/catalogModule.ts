import { DEFAULT_HOST_CAPABILITIES } from '../../renderer/contracts/records/hosts/hostCapabilities.ts'
import { ProjectCommandSchema } from '../../renderer/contracts/records/projects/projectCommand.ts'
import { HEADERS } from '../../renderer/contracts/wire/names.ts'
import { cloneRepository } from '../git/cloneRepository.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { notFound } from '../http/hostError.ts'
import { get, post } from '../http/route.ts'
import { requireScope } from '../http/session.ts'
import { addFolder, applyProjectCommand, ensureHomeProject } from './projectCommands.ts'

export function createCatalogModule(host: HostContext): HostModule {
  const { catalog, events } = host
  ensureHomeProject(host)
  return {
    capabilities: { projectCommandResults: { versions: [1] } },
    routes: [
      get('/api/host/describe', 'session:read', () => ({ capabilities: DEFAULT_HOST_CAPABILITIES })),
      get('/api/projects/:projectId/settings', 'session:read', ({ params }) => {
        const project = catalog.project(params.projectId)
        if (!project) throw notFound('This project no longer exists.')
        return project.mcpServers ? { mcpServers: project.mcpServers } : {}
      }),
      post('/api/projects/command', 'session:operate', ProjectCommandSchema, async (call) => {
        const { body: command, session, request } = call
        // Every first prompt notes its choices with the project; all else changes what the host works on.
        if (command.kind !== 'set-draft-config') requireScope(session, 'projects:manage')
        const folder = command.kind === 'clone' ? await cloneRepository(command) : undefined
        const result = call.commit(() => {
          const applied =
            command.kind === 'clone' ? addFolder(host, folder!, command) : applyProjectCommand(host, command)
          return request.headers[HEADERS.boundedResult]
            ? applied
            : { ...applied, projects: catalog.projects() }
        })
        events.publish({ type: 'remote-projects-changed' })
        if (command.kind === 'remove') events.publish({ type: 'remote-threads-changed' })
        return result
      }),
    ],
  }
}
