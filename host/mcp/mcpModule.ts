import { maskMcpSecrets, maskMcpServerUrl } from '../../renderer/contracts/records/extensions/mcpSecrets.ts'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import {
  McpServerOperationSchema,
  McpServersCommandSchema,
  type McpServerOperation,
  type McpServerOperationResult,
} from '../../renderer/contracts/records/extensions/mcpSettings.ts'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { withFolderChecks } from '../files/knownFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { get, post } from '../http/route.ts'
import { requireScope } from '../http/session.ts'
import { discoverServers } from './discoverServers.ts'
import { runProbe } from './runProbe.ts'
import { appPlaceOf } from './threadServers.ts'
import {
  allLists,
  moveSecretsToStore,
  mcpServersIn,
  requireMcpServer,
  runMcpServersCommand,
  unmaskedServer,
} from './serverLists.ts'

const USER = { kind: 'global' } as const

export function createMcpModule(host: HostContext): HostModule {
  const { mcp, catalog } = host
  const { signIns } = mcp
  forgetSignInsWithoutServer(host)
  // Move the secrets of MCP servers from the settings to the secret store. If the system can encrypt the
  // store, this waits until the store is encrypted. If the host stops before that, it moves the secrets after
  // its next start.
  host.secrets.isSealed
    .then(() => {
      if (moveSecretsToStore(host)) host.store.forgetRemains()
    })
    .catch((error: unknown) => host.log('mcp', `Secrets of MCP servers stay in the list: ${String(error)}`))
  const visible = () => ({ servers: mcpServersIn(host, USER).map(maskMcpSecrets) })
  const probe = async (server: McpServerConfig, location?: ProjectLocation) =>
    runProbe(await mcp.signedIn(server), location)

  async function operate(operation: McpServerOperation): Promise<McpServerOperationResult> {
    const { kind, scope } = operation
    if (kind === 'oauth-status') {
      const signedIn = mcpServersIn(host, scope).filter(
        ({ transport }) => transport.type !== 'stdio' && signIns.isSignInGood(transport),
      )
      return { kind, authenticatedServerIds: signedIn.map(({ id }) => id) }
    }
    const server = requireMcpServer(host, scope, operation.serverId)
    if (kind === 'probe') {
      const project = scope.kind === 'project' ? catalog.project(scope.projectId) : undefined
      return { kind, result: await probe(server, project?.location) }
    }
    const target = signInTarget(server)
    if (kind === 'oauth-begin') return { kind, result: await signIns.begin(target, target.headers) }
    if (kind === 'oauth-complete')
      return { kind, result: await signIns.wait(operation.flowId, operation.callbackUrl) }
    host.secrets.requireReadable()
    signIns.signOut(target)
    return { kind }
  }

  return {
    routes: [
      // A server's arguments are commands and may contain secrets, so only clients that may change the
      // servers can see them.
      get('/api/settings/mcp-servers', 'session:operate', visible),
      post(
        '/api/settings/mcp-servers/command',
        'session:operate',
        '4 MB',
        McpServersCommandSchema,
        (call) => {
          const { body: command, session } = call
          const scopes = command.kind === 'move' ? [command.source, command.destination] : [command.scope]
          // A project's servers are a part of its settings, so changing them requires the right to manage
          // projects. This also applies to moving a server from a project to the user's list, because clients
          // without that right can read the user's list.
          if (scopes.some(({ kind }) => kind === 'project')) requireScope(session, 'projects:manage')
          return call.commit(() => {
            runMcpServersCommand(host, command)
            return visible()
          })
        },
      ),
      post(
        '/api/settings/mcp-servers/operation',
        'session:operate',
        '4 MB',
        McpServerOperationSchema,
        ({ body }) => operate(body),
      ),
    ],
    procedures: withFolderChecks(host, [
      procedure('probeMcpServer', ({ server, projectLocation }) =>
        probe(unmaskedServer(host, server), projectLocation),
      ),
      procedure('getMcpOauthStatus', () => ({
        authenticatedUrls: signIns
          .signedInUrls()
          .filter((url) => signIns.isSignInGood({ url }))
          .map(maskMcpServerUrl),
      })),
      procedure('beginMcpServerOauth', ({ server }) => {
        const target = signInTarget(unmaskedServer(host, server))
        return signIns.begin(target, target.headers)
      }),
      procedure('waitMcpServerOauth', ({ flowId, callback }) => signIns.wait(flowId, callback?.url)),
      procedure('clearMcpServerOauth', ({ url: shown }) => {
        host.secrets.requireReadable()
        for (const url of signIns.signedInUrls()) {
          if (maskMcpServerUrl(url) === maskMcpServerUrl(shown)) signIns.signOut({ url })
        }
      }),
      procedure('discoverExternalMcpServers', async (request, { session }) => {
        // The configuration files of other agents contain keys in plain text, so not every client may read
        // them.
        requireScope(session, 'projects:manage')
        if (request.sourceScope === 'wsl-user')
          throw new HostError(422, 'wsl_unsupported', "Agents inside WSL can't be reached from here.")
        if (request.sourceScope === 'user') return discoverServers()
        return discoverServers(locationHostPath(request.projectLocation))
      }),
      procedure('controlMcpApp', async (control, { signal }) => ({
        result: await mcp.apps.control(await appPlaceOf(host, control.threadId), control, signal),
      })),
    ]),
    close: mcp.close,
  }
}

/**
 * Removes logins whose server isn't listed any more, since the user can't see them. Only runs at the start,
 * because the user can undo the removal of a server, which then still needs its login.
 */
function forgetSignInsWithoutServer(host: HostContext): void {
  const { mcp } = host
  const servers = allLists(host).flatMap((scope) => mcpServersIn(host, scope))
  for (const url of mcp.signIns.signedInUrls()) {
    const isListed = servers.some(({ transport }) => transport.type !== 'stdio' && transport.url === url)
    if (!isListed) mcp.signIns.signOut({ url })
  }
}

function signInTarget({ name, transport }: McpServerConfig) {
  if (transport.type !== 'stdio') return transport
  throw new HostError(
    422,
    'mcp_sign_in_unsupported',
    `"${name}" is a program on this machine and has no sign-in.`,
  )
}
