/*
 * Loads the MCP servers of a paired host, sends changes to it and guides the user through
 * sign-ins. Each request is tied to the connection on which it started, so an answer that arrives
 * after a reconnect is rejected instead of shown. Commands wait for each other and update the
 * lists from the host's answers. A sign-in that needs a browser is held in `flow` until the dialog
 * closes, and then the host is asked whether it succeeded. The unfinished sign-in is also kept
 * outside this state, so that a new mount can resume it.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import {
  type McpServerConfig,
  McpServerConfigSchema,
} from '../../../contracts/records/extensions/mcpServer.ts'
import type {
  McpServerOperation,
  McpServerOperationResultOf,
  McpServerScope,
  McpServersCommand,
} from '../../../contracts/records/extensions/mcpSettings.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { withClient } from '../../../remote/clients/withClient.ts'
import { useOnlineGeneration } from '../../../remote/servers/useOnlineGeneration.ts'
import { useSettingsNewsStore } from '../../../remote/settings/settingsNews.ts'
import type { RemoteHostClient } from '../../../runtime/client/remoteHostClient.ts'
import { connectionGeneration } from '../../../runtime/connections/connectionGeneration.ts'
import { remoteOwnerOf } from '../../../runtime/values/remoteIds.ts'
import { acceptSignInAddress } from '../acceptSignInAddress.ts'
import { mcpServerOauthUrl } from '../useMcpServerOauth.ts'
import type { McpRemoteActions } from '../page/serverActions.ts'
import { type UnfinishedSignIn, unfinishedSignIn, readUnfinishedSignIn } from './unfinishedSignIn.ts'

type Options = {
  connectionKey: string
  /** The project whose settings are open, if any. */
  workspace: Project | undefined
  projects: readonly Project[]
}

type Lists = { global: McpServerConfig[]; workspace: McpServerConfig[] }
type SignInFlow = UnfinishedSignIn & {
  /** Resolves the sign-in request with whether it succeeded. */
  end: (isSignedIn: boolean) => void
}

const USER: McpServerScope = { kind: 'global' }

/** Returns the MCP servers of a paired host. They are reloaded whenever it reconnects. */
export function usePairedMcpServers({ connectionKey, workspace, projects }: Options) {
  const connection = useOnlineGeneration(connectionKey)
  const [retries, setRetries] = useState(0)
  const [lists, setLists] = useState<Lists>()
  const [error, setError] = useState<string>()
  const [signedIn, setSignedIn] = useState<Readonly<Record<string, readonly string[]>>>({})
  const formPlace = `${connectionKey} ${workspace?.id ?? ''}`
  // A restored sign-in has no waiting request, since that ended with the former page. So `end`
  // does nothing here, but closing the dialog still updates which servers are signed in.
  const [flow, setFlow] = useState<SignInFlow | undefined>(() => {
    const left = readUnfinishedSignIn(formPlace)
    return left && { ...left, end: () => undefined }
  })
  unfinishedSignIn.useKept(formPlace, flow && toUnfinishedSignIn(flow))
  const [isBusy, setBusy] = useState(false)
  /** Aborted when the connection or the page ends. */
  const connected = useRef<AbortController>(undefined)
  /** Queues commands, so that they reach the host in the user's order. */
  const lastCommand = useRef<Promise<unknown>>(Promise.resolve())
  // Undefined if no project is open or the open one has no remote owner. The project's list then
  // stays empty, and its sign-ins aren't requested.
  const workspaceScope = workspace && remoteOwnerOf(workspace) && scopeOf(workspace)

  /** Runs a request. Rejects if the connection changes meanwhile, because the answer may be stale. */
  async function call<Result>(
    work: (client: RemoteHostClient) => Promise<Result>,
    signal = connected.current?.signal,
  ): Promise<Result> {
    // For example, if the generation is 3 at the start and 4 when the answer arrives, the second
    // check rejects although the request itself succeeded. The first check also rejects if no
    // connection has been set up yet.
    const generation = connectionGeneration(connectionKey)
    const assertCurrent = () => {
      if (!signal || signal.aborted || connectionGeneration(connectionKey) !== generation)
        throw new Error(t('The connection to this machine changed. Try again.'))
    }
    assertCurrent()
    const result = await withClient(connectionKey, work)
    assertCurrent()
    return result
  }
  const operate = <Operation extends McpServerOperation>(
    operation: Operation,
  ): Promise<McpServerOperationResultOf<Operation>> => call((client) => client.operateMcpServer(operation))

  // The user's list has a request of its own, while a project's list is part of its settings and
  // is validated here. A project without the setting has an empty list.
  const readList = (scope: McpServerScope): Promise<McpServerConfig[]> =>
    call(async (client) =>
      scope.kind === 'global'
        ? client.mcpServers()
        : McpServerConfigSchema.array().parse(
            (await client.projectSettings(scope.projectId)).mcpServers ?? [],
          ),
    )
  const readWorkspace = async () => (workspaceScope ? readList(workspaceScope) : [])

  // An effect event reads the current project without making it a dependency, so the effects below
  // run only for their own reasons.
  const load = useEffectEvent(() => Promise.all([readList(USER), readWorkspace()]))
  useEffect(() => {
    // Without a connection, nothing is loaded and the former lists are kept.
    if (connection === undefined) return undefined
    const controller = new AbortController()
    connected.current = controller
    // Both requests take the signal of the controller set just above. If it is aborted, `call`
    // rejects, so an outdated load can't replace the lists, and its error is ignored.
    load().then(
      ([global, ofWorkspace]) => {
        setLists({ global, workspace: ofWorkspace })
        setError(undefined)
      },
      (failure: unknown) => controller.signal.aborted || setError(translateErrorMessage(failure)),
    )
    return () => controller.abort()
  }, [connection, retries])

  const news = useSettingsNewsStore((all) => all[connectionKey])
  useEffect(() => {
    // The host has reported changed settings, so reload the lists. If this fails, the old ones stay visible.
    if (news)
      ignoreFailure(load().then(([global, ofWorkspace]) => setLists({ global, workspace: ofWorkspace })))
  }, [news])

  const askSignIns = async (scope: McpServerScope) =>
    (await operate({ kind: 'oauth-status', scope })).authenticatedServerIds
  // Replaces the ids of one scope and leaves those of the others alone.
  const noteSignIns = (scope: McpServerScope, ids: readonly string[]) =>
    setSignedIn((known) => ({ ...known, [keyOf(scope)]: ids }))
  const readSignIns = async (scope: McpServerScope) => noteSignIns(scope, await askSignIns(scope))
  const askAtStart = useEffectEvent(askSignIns)
  const hasRemote = (servers: readonly McpServerConfig[] = []) => servers.some(mcpServerOauthUrl)
  // A string is compared by its content, so reloading the lists doesn't ask the host again unless
  // the set of scopes changes. Scopes in which no server has a sign-in address are left out.
  const askedScopes = JSON.stringify([
    ...(hasRemote(lists?.global) ? [USER] : []),
    ...(workspaceScope && hasRemote(lists?.workspace) ? [workspaceScope] : []),
  ])
  useEffect(() => {
    // If the host doesn't say which servers are signed in, treat all as signed out. A server that needs a
    // sign-in reports that itself.
    for (const scope of JSON.parse(askedScopes) as McpServerScope[])
      ignoreFailure(askAtStart(scope).then((ids) => noteSignIns(scope, ids)))
  }, [askedScopes, connection])

  function scopeOfProject(projectId: string | undefined): McpServerScope {
    if (projectId === undefined) return USER
    // The list omits disabled projects, so add the project whose settings are open, which may be disabled.
    const project = [...projects, workspace].find((one) => one?.id === projectId)
    if (!project) throw new Error(t('This project no longer exists.'))
    return scopeOf(project)
  }

  // Sends a change after the earlier ones. The returned promise settles when the host has
  // answered, without waiting for the project's list to be read again.
  function command(next: McpServersCommand): Promise<void> {
    // Take the signal now and not when the command's turn comes. A command that was queued on a
    // connection that has since ended is then rejected instead of being sent over the next one.
    const signal = connected.current?.signal
    let reread: Promise<unknown> | undefined
    const sent = lastCommand.current.then(async () => {
      // Tells a command that failed from one whose answer came too late. In the first case the
      // user must see the error; in the second the change has been made, and an error would invite
      // them to repeat it.
      let isDone = false
      const global = await call(async (client) => {
        const servers = await client.commandMcpServers(next)
        isDone = true
        return servers
      }, signal).catch((failure: unknown) => {
        if (!isDone) throw failure
      })
      // The command succeeded, but its connection was lost. The new connection may have loaded the lists
      // before the change, so reload them.
      if (!global) return setRetries((count) => count + 1)
      // The answer is used as the user's list, so the project's list has to be read separately. If
      // the lists haven't been loaded yet, they stay undefined, because half of them would look
      // complete.
      setLists((known) => known && { ...known, global })
      if (!workspaceScope) return
      reread = readWorkspace().then(
        (servers) => setLists({ global, workspace: servers }),
        (failure: unknown) => signal?.aborted || setError(translateErrorMessage(failure)),
      )
    })
    // The next command must also wait until these lists are loaded. Otherwise they would overwrite its
    // result.
    lastCommand.current = sent.then(
      () => reread,
      () => undefined,
    )
    return sent
  }

  // Allows one sign-in or sign-out at a time. It shows failures itself and returns false for them,
  // so its callers needn't handle rejections.
  async function whileBusy(work: () => Promise<boolean>): Promise<boolean> {
    if (isBusy || flow) return false
    setBusy(true)
    try {
      return await work()
    } catch (failure) {
      showFailure(failure)
      return false
    } finally {
      setBusy(false)
    }
  }
  // Resolves to true at once if the host needs no browser for the sign-in. For a redirect, the
  // promise stays pending until the dialog closes.
  async function authenticate(projectId: string | undefined, server: McpServerConfig): Promise<boolean> {
    const scope = scopeOfProject(projectId)
    const { result } = await operate({ kind: 'oauth-begin', scope, serverId: server.id })
    if (result.status === 'error') throw new Error(result.message)
    if (result.status === 'redirect') {
      const authorizationUrl = acceptSignInAddress(result.authorizationUrl, server.name)
      const { flowId } = result
      const { id, name } = server
      const startedAt = Date.now()
      // Only `end` resolves this promise, and `close` calls it. Until then `whileBusy` hasn't
      // finished, so `isBusy` stays true for the whole sign-in.
      return new Promise((end) =>
        setFlow({ scope, server: { id, name }, flowId, authorizationUrl, startedAt, end }),
      )
    }
    await readSignIns(scope)
    return true
  }

  const remoteActions: McpRemoteActions = {
    oauth: {
      authenticated: (projectId, serverId) =>
        signedIn[keyOf(scopeOfProject(projectId))]?.includes(serverId) ?? false,
      busy: () => isBusy || flow !== undefined,
      authenticate: (projectId, server) => whileBusy(() => authenticate(projectId, server)),
      // Read the sign-ins again instead of removing the id here, so that the state is what the
      // host reports.
      async signOut(projectId, server) {
        await whileBusy(async () => {
          const scope = scopeOfProject(projectId)
          await operate({ kind: 'oauth-clear', scope, serverId: server.id })
          await readSignIns(scope)
          return true
        })
      },
    },
    // These actions are async because `scopeOfProject` throws for an unknown project. That way
    // callers get a rejected promise, which they already handle, and not an exception.
    upsert: async (projectId, server) =>
      command({ kind: 'upsert', scope: scopeOfProject(projectId), server }),
    remove: async (projectId, serverId) =>
      command({ kind: 'remove', scope: scopeOfProject(projectId), serverId }),
    move: async (source, destination, serverId) =>
      command({
        kind: 'move',
        source: scopeOfProject(source),
        destination: scopeOfProject(destination),
        serverId,
      }),
    probe: async (projectId, serverId) =>
      (await operate({ kind: 'probe', scope: scopeOfProject(projectId), serverId })).result,
  }

  return {
    lists,
    error,
    retry: () => setRetries(retries + 1),
    remoteActions,
    readList: async (projectId: string | undefined) => readList(scopeOfProject(projectId)),
    flow: flow && {
      ...flow,
      // Leaves the flow open even on success. The dialog calls `close` next, which records the
      // result; after an error the same flow can be tried again.
      async complete(callbackUrl: string): Promise<void> {
        const { scope, server, flowId } = flow
        const operation = { kind: 'oauth-complete', scope, serverId: server.id, flowId, callbackUrl } as const
        const { result } = await operate(operation)
        if (result.status === 'error') throw new Error(result.message)
      },
      /**
       * Closes the sign-in dialog. The user may be signed in even so, because a browser on the host's own
       * machine completes the sign-in without this dialog. So ask the host.
       */
      close() {
        // Take these from the flow first, then hide the dialog without waiting for the host. If
        // the host can't be asked, the sign-in counts as failed, so that the waiting request still
        // ends.
        const { scope, server, end } = flow
        setFlow(undefined)
        askSignIns(scope).then(
          (ids) => {
            noteSignIns(scope, ids)
            end(ids.includes(server.id))
          },
          () => end(false),
        )
      },
    },
  }
}

/**
 * Leaves out the callback, which belongs to a pending promise of this page and can't be stored.
 */
const toUnfinishedSignIn = ({ end: _end, ...left }: SignInFlow): UnfinishedSignIn => left

function scopeOf(project: Project): McpServerScope {
  // The host knows a project by its own id, so prefer that to the local one.
  return { kind: 'project', projectId: remoteOwnerOf(project)?.remoteId ?? project.id }
}

const keyOf = (scope: McpServerScope) => (scope.kind === 'global' ? '' : scope.projectId)
