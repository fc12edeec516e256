/*
 * Checks which calls `routeProcedureCall` keeps in this window and which it sends to another host,
 * and in what form they arrive there. Fake hosts record the client operations, so a test can
 * compare the destination, operation and arguments with the expected ones. A table of payloads
 * puts the procedures through the same three checks, grouped by the part of the payload that names
 * the host. The other tests cover conflicting hosts, thread mentions, converted results, history
 * pages and shells. Shell owners, the loopback route and viewed threads live in module state, so
 * the tests that set them up also clear them.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { REMOTE_ADAPTER_OWNERS, RemoteOwnerRouteTable } from '../../contracts/procedures/routes.ts'
import { isHostConnectionError } from '../client/errors.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { forgetViewedThread, rememberViewedThread } from '../history/viewedThreads.ts'
import { parseRemoteEntityId, remoteProjectId, remoteThreadId } from '../values/remoteIds.ts'
import { procedureRouteEntry, type ProcedureRouteEntry } from './entries.ts'
import { routeProcedureCall } from './route.ts'
import { registerManagedLoopbackRoute, type RemoteRouteHost } from './routeHost.ts'
import { shellOwnerOf, shellOwners } from './shellOwners.ts'

/**
 * Has to match the text of `hostUnreachableError`, since the tests that use it compare the message
 * rather than the type of the error.
 */
const UNREACHABLE = "The host can't be reached. Check that it is running and connected."
/**
 * A location without `remoteServerId` is on this window's host. `onMac` is the same folder with a
 * host added, so removing the host for sending must give exactly `here` again.
 */
const here = { kind: 'posix', path: '/work' } as const
const onMac = { ...here, remoteServerId: 'mac' }

/**
 * The two tables don't list the last four names, so these are added by hand. `ownedBy` drops names
 * that have no route entry.
 */
const names = [
  ...Object.keys(RemoteOwnerRouteTable),
  ...Object.keys(REMOTE_ADAPTER_OWNERS),
  'saveClipboardImage',
  'saveHandoffContext',
  'startShell',
  'closeThread',
]

/**
 * For each way in which a payload can name its host: a payload for this window's host, one for the paired
 * host `mac`, and the latter as `mac` receives it.
 */
const payloads: Record<
  Exclude<ProcedureRouteEntry['owner'], 'desktop' | 'none'>,
  { local: object; paired: object; sent: object }
> = {
  thread: thread(),
  terminal: thread(),
  project: {
    local: { projectId: 'p1' },
    paired: { projectId: remoteProjectId('mac', 'p1') },
    sent: { projectId: 'p1' },
  },
  projectLocation: location('projectLocation'),
  optionalProjectLocation: location('projectLocation'),
  worktreeLocation: location('worktreeLocation'),
  parentLocation: location('parentLocation'),
  location: location('location'),
  runtime: location('runtime'),
  skillLocations: {
    local: { skills: [{ sourcePath: '/s', projectLocation: here }] },
    paired: { skills: [{ sourcePath: '/s', projectLocation: onMac }] },
    sent: { skills: [{ sourcePath: '/s', projectLocation: here }] },
  },
}

// The type of `payloads` requires a member for each owner except `desktop` and `none`, so a new
// kind of owner doesn't compile until it has payloads here.
describe.each(Object.entries(payloads))('procedures routed by their %s', (owner, { local, paired, sent }) => {
  const owned = ownedBy(owner)

  // The fake would accept calls for `mac`, so staying here follows from the payload alone. For
  // skills, the location `here` puts `undefined` into the set of owners; its size is 1, and
  // `resolveDesktopOwner` isn't asked.
  it('run on this host for its own threads, projects and folders', () => {
    for (const name of owned) {
      expect(routeProcedureCall(name, local, pairedHosts().host), name).toEqual({ kind: 'local' })
    }
  })

  it("are sent to the paired host with that host's own ids", async () => {
    for (const name of owned) {
      // New hosts for each name, so that the recorded calls belong to this procedure alone.
      const { host, calls } = pairedHosts()
      await run(name, paired, host)
      expect(calls, name).toHaveLength(1)
      // Adapters and uploads send arguments of their own shape, which can't be compared with
      // `sent`. This search for leftovers of the window's ids and locations covers them too; the
      // exact comparison below is for forwarded payloads.
      expect(JSON.stringify(calls), name).not.toMatch(/remote:|remoteServerId/)
      const { desktopId, operation, args } = calls[0]!
      expect(desktopId, name).toBe('mac')
      if (operation === 'callRemoteProcedure') expect(args, name).toEqual([name, sent])
    }
  })

  // The error arises in two places. With no host, a thread id like `mac('t1')` has no owner and
  // `resolveRouteTarget` throws, while a location still yields the target `mac` and `runOnOwner`
  // throws. Both must end up as a rejected result.
  it('fail instead of running here if the paired host is unknown', async () => {
    for (const name of owned)
      await expect(run(name, paired, null), name).rejects.toSatisfy(isHostConnectionError)
  })
})

it('sends calls that belong to no thread, project or folder to the paired host, if there is one', async () => {
  for (const name of ownedBy('desktop')) {
    const { host, calls } = pairedHosts()
    // A missing payload must not keep the call here: for this owner, `resolveRouteTarget` replaces
    // it with an empty record.
    await run(name, undefined, host)
    expect(calls, name).toHaveLength(1)
    expect(routeProcedureCall(name, {}, null), name).toEqual({ kind: 'local' })
  }
})

it('browses folders on this machine only', () => {
  expect(ownedBy('none')).toEqual(['browseHostDirectory'])
  // Stays local although the fake's `resolveDesktopOwner` returns `mac`, because the owner `none`
  // ignores the paired host.
  expect(routeProcedureCall('browseHostDirectory', {}, pairedHosts().host)).toEqual({ kind: 'local' })
})

it.each([
  [
    'a thread of one host and a folder of another',
    'extractContext',
    { threadId: mac('t1'), projectLocation: { ...here, remoteServerId: 'pc' } },
  ],
  [
    'a local thread and a folder of a paired host',
    'extractContext',
    { threadId: 't1', projectLocation: onMac },
  ],
  [
    'a local folder and a project of a paired host',
    'gitWatchProject',
    { projectId: remoteProjectId('mac', 'p1'), projectLocation: here },
  ],
  [
    'skills of two hosts',
    'importSkills',
    { skills: [{ projectLocation: here, sourceProjectLocation: onMac }] },
  ],
])('rejects a call with %s', async (_case, name, payload) => {
  // In the skills case, `here` counts as a host of its own: the owners are `undefined` and `mac`,
  // two entries, so the call is refused.
  const { host, calls } = pairedHosts()
  await expect(run(name, payload, host)).rejects.toThrow(UNREACHABLE)
  // The refusal has to come before the first operation, or one of the hosts would have done part
  // of the work.
  expect(calls).toEqual([])
})

// Mentions are content and don't help to choose the host, so the one of `pc` doesn't make the call
// fail. For `mac`, `t2` becomes its own id, `t3` becomes its title, and `t4`, which has an empty
// title, becomes its id.
it('sends thread mentions to an agent only if its host has these threads, and otherwise as text', async () => {
  const { host, calls } = pairedHosts()
  const mention = (threadId: string, title?: string) => ({ kind: 'thread', threadId, title })
  await run(
    'queueThreadFollowUp',
    {
      threadId: mac('t1'),
      segments: [mention(mac('t2'), 'Fix'), mention(remoteThreadId('pc', 't3'), 'Tests'), mention('t4', '')],
    },
    host,
  )
  expect(calls[0]!.args[1]).toMatchObject({
    threadId: 't1',
    segments: [mention('t2', 'Fix'), { kind: 'text', content: '@Tests' }, { kind: 'text', content: '@t4' }],
  })
})

// The project's id is nested in `notes`, so replacing a `projectId` at the top level of the result
// wouldn't be enough.
it('converts the ids in results to those of this window', async () => {
  const notes = { projectId: 'p1', doc: null }
  const { host } = pairedHosts({ setProjectNotes: { notes } })
  const projectId = remoteProjectId('mac', 'p1')
  expect(await run('dbSetProjectNotes', { projectId }, host)).toEqual({ notes: { ...notes, projectId } })
})

it.each([
  ['with a size limit, if the host supports that', 'bounded', ['boundedThreadHistoryItems']],
  [
    'without a size limit, if the host no longer supports that',
    undefined,
    ['boundedThreadHistoryItems', 'threadRuntimeItemsPage'],
  ],
])('loads older items of a visible thread %s', async (_case, negotiation, operations) => {
  // Both operations give the same page, so only the list of operations shows which way was taken.
  // Without a `negotiation` in the first answer, the second operation has to follow.
  const page = { items: [{ id: 'i1', type: 'reasoning' }], nextCursor: null }
  const { host, calls } = pairedHosts({
    boundedThreadHistoryItems: { negotiation, page },
    threadRuntimeItemsPage: page,
  })
  const session = {
    connectionKey: 'mac',
    hostId: 't1',
    // Fails the test if the page is read through the session's client instead of the one that the
    // route provides.
    withClient: () => Promise.reject(new Error('unused')),
  }
  const proof = { reads: 'bounded-v1' }
  rememberViewedThread({ viewThreadId: mac('t1'), session, proof, compactDetails: true }, null)
  const request = { threadId: mac('t1'), beforePosition: 40, limit: 20 }
  expect(await run('dbGetThreadRuntimeItemsPage', request, host)).toEqual(page)
  expect(calls.map((call) => call.operation)).toEqual(operations)
  // The request carries the host's own thread id together with the proof and the detail setting
  // that were remembered for the view.
  expect(calls[0]!.args).toMatchObject([{ threadId: 't1', after: proof, compactDetails: true }])
  forgetViewedThread(mac('t1'))
})

describe('shell terminals', () => {
  afterEach(() => {
    shellOwners.clear()
    registerManagedLoopbackRoute(null)
  })

  // The later calls contain just `shell:1`, which names no host, so they depend on the record made
  // by `startShell`. Closing goes through `closeThread` but must arrive as `closeShell`, and it
  // removes the record, after which the same id is local.
  it('stay assigned to the host that runs them until they are closed', async () => {
    const { host, calls } = pairedHosts()
    await run('startShell', { shellId: 'shell:1', projectLocation: onMac }, host)
    await run('writeTerminal', { threadId: 'shell:1', data: 'ls' }, host)
    await run('closeThread', { threadId: 'shell:1' }, host)
    expect(calls.map((call) => call.operation)).toEqual(['startShell', 'writeTerminal', 'closeShell'])
    expect(routeProcedureCall('closeThread', { threadId: 'shell:1' }, host)).toEqual({ kind: 'local' })
  })

  it('belong to no host if they failed to start', async () => {
    const { host } = pairedHosts({ startShell: new Error('no') })
    // Not awaited, because the owner must already be recorded while the start is pending. No
    // `await` comes before that step, so the next line can check it at once.
    const start = run('startShell', { shellId: 'shell:1', projectLocation: onMac }, host)
    expect(shellOwnerOf('shell:1')).toBe('mac')
    await expect(start).rejects.toThrow('no')
    expect(shellOwnerOf('shell:1')).toBeUndefined()
  })

  it("of the window's own back end can't be used after its connection is lost", async () => {
    const { host, calls } = pairedHosts()
    let isCurrent = true
    registerManagedLoopbackRoute({ desktopId: 'own', host, isCurrent: () => isCurrent })
    // The route host is null here, so the call can succeed only through the host of the loopback
    // route.
    await run('startShell', { shellId: 'shell:1', projectLocation: { ...here, remoteServerId: 'own' } }, null)
    expect(calls[0]!.args).toEqual([{ shellId: 'shell:1', projectLocation: here }])
    isCurrent = false
    // A usable `host` is passed, but the shell is marked as running on the window's own back end,
    // so the call must fail rather than go to that host.
    await expect(run('resizeTerminal', { threadId: 'shell:1' }, host)).rejects.toThrow(UNREACHABLE)
  })
})

function ownedBy(owner: string): string[] {
  return names.filter((name) => procedureRouteEntry(name)?.owner === owner)
}

function mac(threadId: string): string {
  return remoteThreadId('mac', threadId)
}

/**
 * Serves terminals too, since they are looked up by `threadId` if there is no `shellId`.
 */
function thread() {
  return { local: { threadId: 't1' }, paired: { threadId: mac('t1') }, sent: { threadId: 't1' } }
}

function location(member: string) {
  return { local: { [member]: here }, paired: { [member]: onMac }, sent: { [member]: here } }
}

/**
 * Throws if the call stays local, so a test that expects a remote call can't pass by accident.
 */
async function run(name: string, payload: unknown, host: RemoteRouteHost | null): Promise<unknown> {
  const decision = routeProcedureCall(name, payload, host)
  if (decision.kind === 'local') throw new Error(`${name} stayed here`)
  return decision.result
}

interface Call {
  desktopId: string
  operation: string
  args: unknown[]
}

/** Fakes the hosts `mac` and `pc`, whose clients record every operation. */
function pairedHosts(answers: Record<string, unknown> = {}) {
  const calls: Call[] = []
  const client = (desktopId: string) =>
    new Proxy(
      {},
      {
        // Treats each property as an operation, even `then`. The client must therefore not be
        // returned from a promise or awaited, which would record a call of `then` and never
        // finish.
        get:
          (_target, operation: string) =>
          async (...args: unknown[]) => {
            calls.push({ desktopId, operation, args })
            const answer = answers[operation]
            if (answer instanceof Error) throw answer
            return answer
          },
      },
    ) as RemoteHostClient
  const host: RemoteRouteHost = {
    // Reads the owner from the id itself, so an id made for `pc` belongs to `pc` without further
    // setup.
    resolveThreadOwner: (id) => parseRemoteEntityId(id, 'thread'),
    resolveProjectOwner: (id) => parseRemoteEntityId(id, 'project'),
    resolveDesktopOwner: () => 'mac',
    withClient: (desktopId, operation) => operation(client(desktopId)),
  }
  return { host, calls }
}
