import { DEFAULT_HOST_CAPABILITIES } from '../../renderer/contracts/records/hosts/hostCapabilities.ts'
import {
  ProjectCommandSchema,
  type ProjectCommand,
} from '../../renderer/contracts/records/projects/projectCommand.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { ForgeAccount } from '../../renderer/contracts/records/projects/project.ts'
import type { CloneSource } from '../../renderer/contracts/procedures/groups/forgeCommandLine.ts'
import { HEADERS } from '../../renderer/contracts/wire/names.ts'
import { findEngine } from '../chromium/findEngine.ts'
import { chosenAccount, findGh } from '../forge/gh.ts'
import { requireFullPath } from '../files/hostPath.ts'
import { requireReachableFolder } from '../files/silentFolders.ts'
import { cloneRepository } from '../git/cloneRepository.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { notFound } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { get, post, type Route } from '../http/route.ts'
import { requireScope } from '../http/session.ts'
import { maskedEntries, storableEntries } from '../mcp/serverLists.ts'
import { listWorkOfProject } from './listWorkOfProject.ts'
import { forgetTrust, trustNewFolder } from '../trust/trustedFolders.ts'
import {
  addFolder,
  applyProjectCommand,
  ensureHomeProject,
  removeThreadsOfProject,
} from './projectCommands.ts'
import { visibleProject } from './visibleProject.ts'

export function createCatalogModule(host: HostContext): HostModule {
  const { catalog } = host
  ensureHomeProject(host)
  return {
    capabilities: { projectCommandResults: { versions: [1] } },
    routes: [
      get('/api/host/describe', 'session:read', ({ session }) => ({
        capabilities: {
          ...DEFAULT_HOST_CAPABILITIES,
          // The browser panel shows pages on which the user is logged in, so view-only clients don't get it.
          browserPanel: findEngine() !== undefined && session.scopes.includes('session:operate'),
        },
      })),
      get('/api/projects/:projectId/settings', 'projects:manage', ({ params }) => {
        const project = catalog.project(params.projectId)
        if (!project) throw notFound('This project no longer exists.')
        return project.mcpServers ? { mcpServers: maskedEntries(project.mcpServers) } : {}
      }),
      createCommandRoute(host),
    ],
    procedures: [procedure('listWorkOfProject', ({ projectId }) => listWorkOfProject(host, projectId))],
  }
}

function createCommandRoute(host: HostContext): Route {
  const { catalog, events } = host
  const route = post(
    '/api/projects/command',
    'session:operate',
    '4 MB',
    ProjectCommandSchema,
    async (call) => {
      const { body: command, session, request } = call
      const typed =
        command.kind === 'add-existing'
          ? command.path
          : command.kind === 'create'
            ? command.parentPath
            : undefined
      if (typed !== undefined) await requireReachableFolder(requireFullPath(typed))
      const folder = command.kind === 'clone' ? await cloneRepository(host, command) : undefined
      const added = command.kind === 'add-existing' ? requireFullPath(command.path) : folder
      if (added !== undefined) await forgetTrust(host, added)
      const ghAccount = command.kind === 'clone' ? await accountOf(host, command.source) : undefined
      if (command.kind === 'remove') await removeThreadsOfProject(host, command)
      const result = call.commit(() => {
        const applied =
          command.kind === 'clone'
            ? // A caller that joins a running clone gets the project that the first caller created.
              { ...addFolder(host, folder!, { ...command, ghAccount }), created: true }
            : applyProjectCommand(host, withStoredSecrets(host, command))
        const told = {
          ...applied,
          ...(applied.project && { project: visibleProject(session, applied.project) }),
        }
        if (request.headers[HEADERS.boundedResult]) return told
        return { ...told, projects: catalog.projects().map((project) => visibleProject(session, project)) }
      })
      if (command.kind === 'create' && result.project)
        await trustNewFolder(locationHostPath(result.project.location))
      events.publish({ type: 'remote-projects-changed' })
      if (command.kind === 'remove') events.publish({ type: 'remote-threads-changed' })
      return result
    },
  )
  return {
    ...route,
    operation({ kind }: ProjectCommand, session) {
      // Any client that may send prompts may use `set-draft-config`, which saves the settings of a new thread
      // with its project. All other commands change what the host works on, and need the permission to manage
      // projects.
      if (kind !== 'set-draft-config') requireScope(session, 'projects:manage')
      // The host stores the answer, in case the client repeats the command. For clients that may manage
      // projects, the answer contains arguments of MCP servers, which may be secret. So it is stored under
      // another name, and other clients never get it.
      return session.scopes.includes('projects:manage') ? kind : `${kind} without secrets`
    },
  }
}

/**
 * Returns the GitHub account that the user has chosen for cloning the project, or undefined if they had no
 * choice. The project keeps it for its later requests to GitHub.
 */
async function accountOf(host: HostContext, source: CloneSource): Promise<ForgeAccount | undefined> {
  const gh = findGh(host)
  return gh && source.kind === 'github' ? chosenAccount(gh, source.account) : undefined
}

/**
 * Restores the secrets of a project's MCP servers. Clients never get them, and send the list back without
 * them.
 */
function withStoredSecrets<Command extends ProjectCommand>(host: HostContext, command: Command): Command {
  if (command.kind !== 'update' || command.patch.mcpServers === undefined) return command
  const { projectId, patch } = command
  const entries: unknown = patch.mcpServers ?? []
  if (!Array.isArray(entries)) return command
  const mcpServers = storableEntries(host, { kind: 'project', projectId }, entries as object[])
  return { ...command, patch: { ...patch, mcpServers: patch.mcpServers && mcpServers } }
}
