/*
 * Checks the procedure catalogue as a whole, and then how single calls turn into payloads. The
 * first tests pin tallies of the catalogue and the remote route tables, so adding, removing or
 * reclassifying a procedure means updating numbers here. The later ones pass positional arguments
 * to `procedurePayloadFromArgs` and compare the payload or the validation error. They share
 * fixtures such as `launch` and `settingsEdit`, which are accepted as they stand and which the
 * rejection cases alter.
 */
import * as z from 'zod'
import { expect, it } from 'vitest'
import {
  createProcedureFunctions,
  type HostProcedures,
  ProcedureCatalogue,
  procedureDescriptor,
  procedureInvocation,
  procedurePayloadFromArgs,
} from './catalogue.ts'
import { EMPTY_PAYLOAD_SCHEMA, type ProcedureDescriptor, VOID_RESULT } from './define.ts'
import { hostFunctions } from './groups/hostFunctions.ts'
import { isRemoteRoutedProcedure, REMOTE_ADAPTER_OWNERS, RemoteOwnerRouteTable } from './routes.ts'

const descriptors: [string, ProcedureDescriptor][] = Object.entries({ ...ProcedureCatalogue })
const catalogue = new Map(descriptors)

/** How often each value occurs. */
function tally(values: Iterable<string>): Record<string, number> {
  const counts: Record<string, number> = {}
  for (const value of values) counts[value] = (counts[value] ?? 0) + 1
  return counts
}

it('defines the transport, arguments and result of every procedure', () => {
  // `VOID_RESULT` and `EMPTY_PAYLOAD_SCHEMA` are recognized by identity, so a procedure with an
  // equivalent schema of its own would be counted differently.
  const kinds = descriptors.map(([, { resultSchema }]) =>
    resultSchema ? (resultSchema === VOID_RESULT ? 'void' : 'value') : 'unchecked',
  )
  const withoutArguments = descriptors.filter(
    ([, { payloadSchema }]) => payloadSchema === EMPTY_PAYLOAD_SCHEMA,
  )
  expect(tally(descriptors.map(([, { transport }]) => transport))).toEqual({
    'main-local': 152,
    supervisor: 253,
  })
  // These add up to 405, as do the transports above (152 + 253). A new procedure therefore changes
  // one number in each tally, and the count in the last test.
  expect(tally(kinds)).toEqual({ value: 168, void: 80, unchecked: 157 })
  expect(withoutArguments).toHaveLength(38)
})

it('can build the schemas of all procedures', () => {
  const broken: string[] = []
  for (const [name, descriptor] of [...descriptors, ...Object.entries(hostFunctions)]) {
    for (const schema of [descriptor.payloadSchema, descriptor.resultSchema]) {
      try {
        if (schema) buildWhole(schema)
      } catch (error) {
        // Collects the failures instead of stopping at the first, so one run names every broken
        // schema.
        broken.push(`${name}: ${error}`)
      }
    }
  }
  expect(broken).toEqual([])
})

/**
 * Visits all parts of a schema, which builds them. Also parses something with each union, because a union
 * only checks its members then.
 */
function buildWhole(part: unknown, seen = new Set<unknown>()): void {
  // `seen` ends the recursion for schemas that refer back to themselves, and saves visiting shared
  // ones again.
  if (typeof part !== 'object' || part === null || seen.has(part)) return
  seen.add(part)
  if (part instanceof z.ZodUnion) part.safeParse({})
  // A schema made by `lazy` is a proxy around its pending build, so listing its own values would
  // only show that. Reading `_zod.def` goes through the proxy and triggers the build.
  for (const member of Object.values(part instanceof z.ZodType ? part._zod.def : part)) {
    buildWhole(member, seen)
  }
}

it('defines routes for the procedures that can run on another desktop', () => {
  const routes = Object.values(RemoteOwnerRouteTable)
  // The three tallies of the routes, by owner, by scope with size, and by timeout with mutation,
  // each add up to 208. A new route changes all three.
  expect(tally(routes.map(({ owner }) => owner))).toEqual({
    projectLocation: 121,
    desktop: 30,
    thread: 31,
    optionalProjectLocation: 12,
    worktreeLocation: 3,
    project: 4,
    location: 2,
    runtime: 2,
    skillLocations: 1,
    parentLocation: 1,
    none: 1,
  })
  expect(tally(routes.map(({ scope, size }) => `${scope}, ${size}`))).toEqual({
    'session:read, 64 KB': 27,
    'session:read, 1 MB': 46,
    'session:read, 4 MB': 1,
    'session:operate, 4 MB': 117,
    'session:operate, 64 MB': 8,
    'projects:manage, 64 KB': 2,
    'projects:manage, 4 MB': 6,
    'projects:manage, 64 MB': 1,
  })
  // The empty key stands for routes with neither a timeout nor the mutation mark, and
  // `long+mutation` for those with both.
  expect(
    tally(routes.map(({ timeout, mutation }) => `${timeout ?? ''}${mutation ? '+mutation' : ''}`)),
  ).toEqual({
    '': 142,
    long: 26,
    '+mutation': 23,
    'long+mutation': 17,
  })
  expect(tally(Object.values(REMOTE_ADAPTER_OWNERS))).toEqual({
    project: 8,
    thread: 13,
    terminal: 3,
    desktop: 10,
  })
  // Every plain object inherits `constructor`, so a lookup that also finds inherited members would
  // take it for a route.
  expect(isRemoteRoutedProcedure('constructor')).toBe(false)
})

it('has a result schema for every routed procedure', () => {
  // Routed procedures are held to more than the rest of the catalogue: they must use the
  // supervisor and can't leave their result unchecked. A name may also be in only one of the two
  // tables, routes or adapter owners.
  for (const name of Object.keys(RemoteOwnerRouteTable)) {
    expect(procedureDescriptor(name), name).toMatchObject({ transport: 'supervisor' })
    expect(procedureDescriptor(name)?.resultSchema, name).toBeDefined()
    expect(REMOTE_ADAPTER_OWNERS, name).not.toHaveProperty(name)
  }
  for (const name of Object.keys(REMOTE_ADAPTER_OWNERS)) expect(catalogue.has(name), name).toBe(true)
})

const location = { kind: 'posix', path: '/work' } as const
const uuid = '5b8c7f0e-0c1d-4a57-9d5d-0a3f3c1f7a11'

// The rows cover the different ways in which arguments become a payload: a single value passed on
// bare, positional values turned into named fields, missing or null arguments replaced by an empty
// object or defaults, and surplus arguments dropped.
it.each([
  ['pickFolder', ['/home'], '/home'],
  ['pickFiles', [{ title: 'Choose' }], { title: 'Choose' }],
  ['openExternal', ['https://example.com'], 'https://example.com'],
  ['openExternalNative', ['https://example.com'], 'https://example.com'],
  ['refreshRemoteAccessPairing', [], {}],
  ['refreshRemoteAccessPairing', [null], {}],
  ['refreshRemoteAccessPairing', [{ preset: 'viewer' }], { preset: 'viewer' }],
  ['dbGetState', ['view'], 'view'],
  ['dbSetState', ['view', ''], { key: 'view', value: '' }],
  ['dbDeleteThread', ['t1'], { threadId: 't1' }],
  ['dbDeleteProject', ['p1'], { projectId: 'p1' }],
  ['dbSyncAll', [[], [], '{}'], { projects: [], threads: [], viewJson: '{}' }],
  ['dbGetThreadRuntimeItems', ['t1'], { threadId: 't1' }],
  ['dbGetThreadCompletedTurns', ['t1'], { threadId: 't1' }],
  ['dbGetThreadContextUsage', ['t1'], { threadId: 't1' }],
  ['dbGetThreadTokenUsage', ['t1'], { threadId: 't1' }],
  ['dbGetProjectNotes', ['p1'], { projectId: 'p1' }],
  ['getAgentStatuses', [null, { agentKinds: ['claude'] }], { wslDistros: [] }],
  ['refreshAgentStatuses', [], { wslDistros: [] }],
  [
    'refreshAgentStatuses',
    [['Ubuntu'], { agentKinds: ['claude'] }],
    { wslDistros: ['Ubuntu'], scope: { agentKinds: ['claude'] } },
  ],
  ['getThreadSnapshots', [{ ignored: true }], {}],
  ['gitStageAll', [{ projectLocation: location }, 'ignored'], { projectLocation: location }],
  ['ghMergePr', [{ projectLocation: location, prNumber: 1 }], { method: 'merge', admin: false }],
])('turns a call of %s with the arguments %j into the payload %j', (name, args, payload) => {
  const built = procedurePayloadFromArgs(name, args)
  // `toMatchObject` only compares the fields that a row lists, so a row can leave out the others.
  // An expected `{}` proves no more than that an object was built.
  if (typeof payload === 'object') expect(built).toMatchObject(payload)
  else expect(built).toEqual(payload)
  // The partial comparison above would not notice a surplus `scope`. Here it has to be absent
  // although the call passes one, whereas `refreshAgentStatuses` keeps it.
  if (name === 'getAgentStatuses') expect(built).not.toHaveProperty('scope')
})

it('sends no payload if pickFolder is called without a folder to start in', () => {
  expect(procedurePayloadFromArgs('pickFolder', [''])).toBeUndefined()
  expect(procedurePayloadFromArgs('pickFolder', [])).toBeUndefined()
})

const launch = {
  threadId: 't1',
  projectLocation: location,
  agentKind: 'claude',
  config: { model: 'm' },
  prompt: '',
  initialSize: { cols: 80, rows: 24 },
}
/**
 * `more` is merged into `launch`, not into the outer object, so the unknown field of the first
 * rejection case is a nested one.
 */
const startOf = (threadId: string, more: object = {}) => ({
  version: 1,
  action: 'start',
  operationId: uuid,
  launch: { ...launch, threadId, ...more },
})
/**
 * Four base64 characters form a complete group of 3 bytes. The case with `AAA` breaks that group,
 * while the one with 262,148 characters has whole groups, so that only its length is at fault.
 */
const recording = { action: 'append', id: uuid, offset: 0, audioBase64: 'AAAA' }
const screen = { width: 240, height: 800, deviceScaleFactor: 1, scale: 1, mobile: false, touch: false }
const pullRequest = { projectLocation: location, prNumber: 1 }
const settingsEdit = {
  subject: { kind: 'entry', field: 'hiddenModels', key: 'claude' },
  expectedRevision: 'missing',
  operation: 'delete',
}
/**
 * Takes any number of edits, so that the cases below can go beyond both ends of the allowed range,
 * with none and with 257.
 */
const settingsEdits = (...edits: unknown[]) => ({ version: 1, authorityId: uuid, edits })
const optionsReply = { action: 'reply', threadId: 't1', requestId: 'r1', requestToken: uuid }

it.each([
  ['controlThreadExecution', 'an unknown field', startOf('t1', { extra: 1 })],
  ['controlThreadExecution', 'a thread id of 201 characters', startOf('t'.repeat(201))],
  [
    'appThreadRequests',
    'a reply without options',
    { version: 1, input: { ...optionsReply, reply: { kind: 'options', optionIds: [] } } },
  ],
  ['hexVoice', 'an offset beyond the limit', { ...recording, offset: 9_600_045 }],
  ['hexVoice', 'incomplete audio data', { ...recording, audioBase64: 'AAA' }],
  ['hexVoice', 'too much audio data', { ...recording, audioBase64: 'A'.repeat(262_148) }],
  ['installAcpRegistryAgent', 'no WSL distribution', { agentId: 'a', target: { kind: 'wsl' } }],
  ['ghMergePrAtHead', 'a short commit hash', { ...pullRequest, expectedHeadSha: 'a'.repeat(39) }],
  [
    'cloneRepo',
    'no GitHub account',
    { parentLocation: location, name: 'x', source: { kind: 'github', nameWithOwner: 'a/b' } },
  ],
  ['browserSetDeviceEmulation', 'a width of 239', { tabId: 't', emulation: { ...screen, width: 239 } }],
  ['browserRecentHistory', 'a limit of 51', { limit: 51 }],
  ['resolveLinkMetadata', 'a URL of 2049 characters', { url: 'x'.repeat(2049) }],
  ['settingsTransactionMutate', 'no edits', settingsEdits()],
  ['settingsTransactionMutate', '257 edits', settingsEdits(...Array(257).fill(settingsEdit))],
  [
    'settingsTransactionMutate',
    'a malformed revision',
    settingsEdits({ ...settingsEdit, expectedRevision: `s1:${'0'.repeat(63)}` }),
  ],
  ['setAgentSecretSetting', 'a long value', { agentKind: 'claude', key: 'k', value: 'x'.repeat(16_385) }],
])('rejects a call of %s with %s', (name, _fault, payload) => {
  // Any validation error passes, whichever field caused it. A new row must therefore be valid
  // apart from the fault it names, or it proves nothing.
  expect(() => procedurePayloadFromArgs(name, [payload])).toThrow(z.ZodError)
})

// These rejections come with a message of their own, so the wording is checked too. In the SSH
// cases, a target that starts with `-` would look like an option to the `ssh` command, and a port
// can't be part of the target.
it.each([
  [
    'browserImportData',
    'no selected data',
    { sourceId: 's', passwords: false, cookies: false, acknowledgeProtectedData: true },
    'Select at least one browser data type',
  ],
  [
    'settingsTransactionMutate',
    'a reserved key',
    settingsEdits({ ...settingsEdit, subject: { ...settingsEdit.subject, key: 'constructor' } }),
    'Reserved settings entry key',
  ],
  [
    'sshConnect',
    'an option instead of a host',
    { connection: { id: uuid, label: 'box', target: '-oProxyCommand=x' } },
    'Enter an SSH host, alias, or user@host.',
  ],
  [
    'sshConnect',
    'a port after the host',
    { connection: { id: uuid, label: 'box', target: 'host:22' } },
    'Enter an SSH host, alias, or user@host.',
  ],
])('explains why it rejects a call of %s with %s', (name, _fault, payload, reason) => {
  // Given a string, `toThrow` only requires that the error message contains it.
  expect(() => procedurePayloadFromArgs(name, [payload])).toThrow(reason)
})

it('accepts payloads within the limits', () => {
  const accepted: [string, unknown][] = [
    ['ghMergePrAtHead', { projectLocation: location, prNumber: 1, expectedHeadSha: 'a'.repeat(64) }],
    ['browserSetDeviceEmulation', { tabId: 't', emulation: null }],
    ['controlThreadExecution', { version: 1, action: 'start', operationId: uuid, launch }],
    ['settingsTransactionMutate', settingsEdits(settingsEdit)],
  ]
  // The merge payload may come back with more fields than were given, as `ghMergePr` shows above
  // with its defaults for `method` and `admin`. The other payloads must come back as they were.
  for (const [name, payload] of accepted)
    expect(procedurePayloadFromArgs(name, [payload])).toEqual(
      name === 'ghMergePrAtHead' ? expect.objectContaining(payload as object) : payload,
    )
})

it('converts a procedure call to its desktop channel and payload', () => {
  // The channel is the name in kebab case behind a prefix: `getGitDiffBatch` becomes
  // `quorvane:get-git-diff-batch`.
  expect(procedureInvocation('getGitDiffBatch', [{ projectLocation: location, untrackedPaths: [] }])).toEqual(
    {
      channel: 'quorvane:get-git-diff-batch',
      payload: { projectLocation: location, untrackedPaths: [] },
    },
  )
  expect(ProcedureCatalogue.ghListPrs.channel).toBe('quorvane:gh-list-prs')
})

it('creates a function for every procedure, which passes on its name and arguments', async () => {
  const procedures: HostProcedures = createProcedureFunctions((name, args) => Promise.resolve([name, args]))
  await expect(procedures.dbSetState('view', '{}')).resolves.toEqual(['dbSetState', ['view', '{}']])
  // `Object.keys` only sees the object's own enumerable members, so the functions must really
  // exist on it rather than be made up on access.
  expect(Object.keys(procedures)).toHaveLength(405)
})
