/*
 * Checks the host against what the client's sources and `RemoteOwnerRouteTable` say a client can
 * request. All tests share one running host: they send it each path or procedure, sort the answers
 * by the kind of refusal, and compare the names that remain with the lists below. A path or
 * procedure that is new to the client is therefore tested without being added here, and fails
 * until it is either handled or listed. The comparisons are exact, so an outdated entry fails too.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { RemoteOwnerRouteTable } from '../../renderer/contracts/procedures/routes.ts'
import { SCOPE_PRESETS } from '../../renderer/contracts/wire/scopes.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import { TestRequestError } from '../testing/testClient.ts'

let host: TestHost
beforeAll(async () => {
  host = await startTestHost()
})
afterAll(() => host.stop())

/*
 * Paths and procedures that the client can call, but this host doesn't offer: only some hosts do. The client
 * first checks what the host supports, or works without them. Remove an entry once the host implements it.
 */
const PATHS_NOT_OFFERED = [
  '/api/auth/refresh',
  '/api/devices/duo',
  '/api/host-update',
  '/api/host-update/check',
  '/api/host-update/install',
  '/api/host/update',
  '/api/provider-usage',
  '/api/threads/x/runtime/gap',
  '/api/threads/x/runtime/gap/acknowledge',
]
/**
 * Split at whitespace and sorted before the comparison, so the order and the line breaks are free.
 */
const PROCEDURES_NOT_OFFERED = `
  resolveAgentAccount reloadAgentMcpServers installAgentHookPlugin uninstallAgentHookPlugin manageModelProviders
  listThreadSessionActions rollbackThreadConversation createRevertAnchor restoreToRevertAnchor cancelExtractContext
  connectThreadVoice disconnectThreadVoice
`

/*
 * Everything that a view-only device may call. Before adding a line, consider what a lost phone could read
 * through it, and whether it could overload the host.
 */
const FOR_WATCHING = {
  GET: `
    /api/agent-statuses /api/agents/x/slash-commands /api/automations /api/devices /api/environments
    /api/environments/x /api/experiments /api/files/image /api/files/media /api/host/describe /api/operations/x
    /api/pr-watches /api/profile/devices /api/projects /api/projects/x/notes /api/push/config /api/schedules
    /api/schedules/inbox /api/schedules/runs /api/search/conversations /api/settings
    /api/settings/agent-profiles /api/snapshot /api/threads /api/threads/x/agent-vision /api/threads/x/history
    /api/threads/x/history/changes /api/threads/x/history/items /api/threads/x/history/items/x
    /api/threads/x/history/matches /api/threads/x/history/prompts /api/threads/x/items/x/image
    /api/threads/x/turns
  `,
  POST: `
    /api/auth/end-session /api/auth/prove-identity /api/auth/websocket-ticket /api/catalog/membership
    /api/environments/x/media-release /api/environments/x/media-renew /api/environments/x/media-ticket /api/environments/x/websocket-ticket
    /api/files/image-ticket /api/files/media-release /api/files/media-renew /api/files/media-ticket
    /api/git/call /api/profile/core-stats /api/profile/token-stats /api/push/register /api/push/unregister
    /api/thread-transfers/command
  `,
  DELETE: '',
  procedures: `
    getProviderUsage resolveLinkMetadata fetchImage getLatestAgentVersion resolveAgentAccount
    getAgentConfigDefaults getNativeMcpSetup getAgentHookPluginStatuses listSkillMarketplace
    listThreadSessionActions listWorkOfProject listShellPrograms getThreadFollowUpQueue listFileCheckpoints listFilesToRevert subagentSubscribe
    subagentUnsubscribe readTerminalScrollback readTerminalSize readTerminalSnapshot readThreadBackgroundTasks
    searchProjectFiles findProjectPaths listProjectTree searchProjectTree readProjectFile detectSetupScript
    getGitStatus getGitDiff getGitFileContent gitListBranches gitListWorktrees gitProjectSnapshot
    gitWorktreeStatusBatch gitGetWorktreeSourceBranch gitWorktreeSourceBranchBatch gitGetWorktreeOwner
    ghCheckAvailable ghGetPrForBranch ghPollPullRequests ghListPrs forgeGetRepository forgeGetPrViewedFiles
    forgeGetPrReviewGuide forgeGetPrForBranch forgeListPrs forgeListPullRequests forgeGetPrChecks
    forgeGetPrFiles forgeGetPrDiff forgeGetPrDetails forgeGetPrReviewComments forgeListPullRequestsInState
    forgeListPrLabelCandidates forgeListPrReviewerCandidates forgeGetPrCommitDiff ghListPullRequests
    ghGetPrChecks ghGetPrFiles ghGetPrDiff ghGetPrDetails ghGetPrReviewComments ghListWorkflows
    ghListWorkflowRuns ghGetWorkflowRun ghGetWorkflowDefinition getGitDiffBatch scanSkills listPlugins
    refreshPlugins discoverExternalMcpServers getMcpOauthStatus workflowGetRun workflowAgentChat
  `,
}

/** Every API path in the client's sources, with each interpolated value replaced by `x`. */
function clientPaths(): string[] {
  const renderer = fileURLToPath(new URL('../../renderer', import.meta.url))
  // The names are relative to `renderer`, including subfolders. Tests are left out, because paths
  // in them aren't requests of the client.
  const sources = readdirSync(renderer, { recursive: true, encoding: 'utf8' }).filter(
    (file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$/.test(file),
  )
  // Lines that begin as comments are blanked first, so that paths mentioned there don't count. A
  // match must fill a whole literal in single quotes or backticks, without whitespace, a question
  // mark or a slash at the end. For example, `/api/threads/${id}/turns` becomes
  // `/api/threads/x/turns`, while a literal that includes a query string is skipped. The first
  // group holds the quote, so that the same one must close the literal, and the second holds the
  // path.
  const paths = sources.flatMap((file) =>
    [
      ...readFileSync(join(renderer, file), 'utf8')
        .replaceAll(/^\s*(\/\*|\*|\/\/).*$/gm, '')
        .matchAll(/(['`])(\/api\/[^'`?\s]*[^'`?\s/])\1/g),
    ].map(([, , path]) => path!.replaceAll(/\$\{[^}]*\}/g, 'x')),
  )
  // Sorted by character code. Tests that go through the paths in this order rely on it when they
  // compare with a list.
  return [...new Set(paths)].sort()
}

it('has a route for every path that the client requests', async () => {
  const paths = clientPaths()
  // Guards the search itself: if the pattern stopped matching how the client writes its paths, the
  // missing ones would go untested.
  expect(paths.length).toBeGreaterThan(80)
  const unanswered: string[] = []
  for (const path of paths) {
    // Sent without a token, so an existing path answers 401 or 405, and only a
    // missing one "nothing at that path".
    const answer = await (await fetch(host.address + path)).text()
    if (answer.includes('nothing at that path')) unanswered.push(path)
  }
  // Neither side is sorted here, so `PATHS_NOT_OFFERED` must stay in the order that `clientPaths`
  // returns.
  expect(unanswered).toEqual(PATHS_NOT_OFFERED)
})

describe('a view-only device', () => {
  // The filter drops the empty strings that `split` yields for whitespace at the start and end of
  // a list.
  const decided = (kind: keyof typeof FOR_WATCHING) => FOR_WATCHING[kind].split(/\s+/).filter(Boolean)

  it.each(['GET', 'POST', 'DELETE'] as const)(
    'may %s only the paths listed in FOR_WATCHING',
    async (method) => {
      const { accessToken } = await host.pair(SCOPE_PRESETS.viewer)
      const request = { method, headers: { authorization: `Bearer ${accessToken}` } }
      const admitted: string[] = []
      for (const path of clientPaths()) {
        // `fetch` throws if a GET request has a body. The others send valid JSON that is a string,
        // not an object.
        const body = method === 'GET' ? {} : { body: '"nothing"' }
        const answer = await (await fetch(host.address + path, { ...request, ...body })).text()
        // Anything but these three refusals counts as admitted, even an error about the body or an
        // unknown id, because the request then got past the check of its scope.
        if (!/scope_missing|method_not_allowed|nothing at that path/.test(answer)) admitted.push(path)
      }
      // Compared in order, so the paths of each method in `FOR_WATCHING` must be sorted like those
      // of `clientPaths`.
      expect(admitted).toEqual(decided(method))
    },
  )

  it('may call only the procedures listed in FOR_WATCHING', async () => {
    const watcher = await host.pair(SCOPE_PRESETS.viewer)
    const admitted: string[] = []
    for (const procedure of Object.keys(RemoteOwnerRouteTable)) {
      // Turns a rejection into a value, so that one refused call doesn't end the loop. A call that
      // succeeds is admitted as well.
      const refusal = await watcher.call(procedure, 'no payload').catch((error: Error) => error)
      if (!(refusal instanceof TestRequestError && refusal.code === 'scope_missing')) admitted.push(procedure)
    }
    // A procedure can be listed both here and in `PROCEDURES_NOT_OFFERED`, as
    // `resolveAgentAccount` is: a viewer gets past the scope check, and the host then answers that
    // it doesn't support the call.
    expect(admitted.toSorted()).toEqual(decided('procedures').toSorted())
  })
})

it('answers every procedure that a paired client may call', async () => {
  const unanswered: string[] = []
  for (const procedure of Object.keys(RemoteOwnerRouteTable)) {
    const refusal = await host.client.call(procedure, 'no payload').catch((error: Error) => error)
    // Other errors are fine here, such as a complaint about the payload, since they show that the
    // host knows the procedure.
    if (/doesn't support/.test(String(refusal))) unanswered.push(procedure)
  }
  // Without `trim`, the line breaks around the list would add empty names, which no procedure
  // could match.
  expect(unanswered.toSorted()).toEqual(PROCEDURES_NOT_OFFERED.trim().split(/\s+/).toSorted())
})
