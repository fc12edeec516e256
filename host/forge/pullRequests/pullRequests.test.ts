/*
 * Calls the host's procedures by name and lets them work through the real `gh` on a simulated
 * forge. Each test starts with a new `world`: `world.shop` is the repository on the forge,
 * `world.project` the user's local one, and `world.forge` controls accounts and failures. Tests
 * change the forge's state directly, make calls, and then check the answers as well as what the
 * forge recorded. Objects returned by `world.shop.open` are live, so they show later changes and
 * can be modified to set up a case.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { hasGh } from '../../testing/forge/startForge.ts'
import { startHostWithForge } from '../../testing/forge/startHostWithForge.ts'

type World = Awaited<ReturnType<typeof startHostWithForge>>

describe.skipIf(!hasGh)('pull requests, through the real gh', () => {
  // Created anew for each test, because tests change rules, remotes and sign-in and would
  // otherwise affect each other.
  let world: World
  beforeEach(async () => {
    world = await startHostWithForge()
    world.forge.people.push(
      { login: 'grace', name: 'Grace Miller' },
      { login: 'team/shopkeepers', isTeam: true },
    )
  })
  // The first pull request that a test opens gets the number 1, so this fits the tests that begin
  // with `openOne()`.
  const pr = { prNumber: 1 }

  // Calling this again opens another pull request with the same head branch and the next number.
  // `fields` come last and so override the defaults.
  function openOne(fields = {}) {
    world.shop.commit('fix', 'Fix the total', { 'total.txt': '42\n' })
    return world.shop.open({ title: 'Fix the total', head: 'fix', ...fields })
  }

  it('returns a pull request with its checks, reviewers, timeline, files and diff', async () => {
    // The signed-in user is `robin`, so this request is what makes `reviewRequested` true below.
    const opened = openOne({ author: 'grace', requested: ['robin', 'team/shopkeepers'] })
    world.shop.run('fix', 'Tests', { unit: 'success', browser: 'failure' })
    // `requested` only sets who is asked at present. The timeline shows events, which have to be
    // added separately, so it lists the team's request but none for `robin`.
    world.shop.note(opened, 'ReviewRequestedEvent', { requestedReviewer: 'team/shopkeepers' })

    const { pullRequests, viewerLogin } = await world.call('ghListPullRequests', {})
    expect(viewerLogin).toBe('robin')
    expect(pullRequests).toMatchObject([{ headBranch: 'fix', additions: 1, reviewRequested: true }])
    // Polling and listing must describe the same pull request identically, or clients would see it
    // change depending on which answer came last.
    expect((await world.call('ghPollPullRequests', { branch: 'fix' })).prs.fix).toEqual(pullRequests[0]!.pr)

    const { details, pr: summary } = await world.call('ghGetPrDetails', pr)
    // One failed check of two is enough to make the whole status a failure.
    expect(summary).toMatchObject({ state: 'open', checksStatus: 'FAILURE', mergeStateStatus: 'UNSTABLE' })
    expect(details).toMatchObject({
      commits: [{ messageHeadline: 'Fix the total' }],
      checks: [{ name: 'unit' }, { name: 'browser', conclusion: 'FAILURE', workflowName: 'Tests' }],
      requestedReviewers: [{ login: 'robin' }, { login: 'team/shopkeepers' }],
      timeline: [{ kind: 'opened' }, { kind: 'review-requested', reviewer: { login: 'team/shopkeepers' } }],
    })
    expect(await world.call('ghGetPrFiles', pr)).toEqual({
      files: [{ path: 'total.txt', additions: 1, deletions: 0 }],
    })
    expect((await world.call('ghGetPrDiff', pr)).diff).toContain('+42')
  })

  // A run replaces an earlier one only if the same event started it. Of the three runs, the failed
  // `push` stays, and the successful `pull_request` replaces the failed one, which leaves FAILURE
  // and SUCCESS.
  it('leaves out the checks that a later run on the same commit has replaced', async () => {
    openOne()
    for (const [event, outcome] of [
      ['push', 'failure'],
      ['pull_request', 'failure'],
      ['pull_request', 'success'],
    ] as const)
      world.shop.run('fix', 'Title', { title: outcome }, { event })
    const { checks } = (await world.call('ghGetPrDetails', pr)).details
    expect(checks.map(({ conclusion }) => conclusion)).toEqual(['FAILURE', 'SUCCESS'])
  })

  it('finds the pull request of a branch that has another name on the remote', async () => {
    openOne()
    const { project, call } = world
    // With this setting, Git pushes a branch to its upstream, whatever that is called. So `mine`
    // counts as pushed to `fix`.
    project.git('config', 'push.default', 'upstream')
    for (const branch of ['mine', 'begun']) project.git('branch', branch)
    // Git accepts an upstream only if its remote-tracking ref exists. Writing the refs directly
    // saves a fetch.
    for (const ref of ['main', 'fix']) project.git('update-ref', `refs/remotes/origin/${ref}`, 'HEAD')
    project.git('branch', '--quiet', '--set-upstream-to', 'origin/fix', 'mine')
    project.git('branch', '--quiet', '--set-upstream-to', 'origin/main', 'begun')
    const found = { mine: { number: 1 } }
    expect(await call('ghPollPullRequests', { branch: 'mine' })).toMatchObject({ prs: found })
    const { prs } = await call('ghPollPullRequests', {})
    expect(prs).toMatchObject(found)
    // The upstream of `begun` is `main`, where it started, and no pull request has `main` as its
    // head.
    expect(prs).not.toHaveProperty('begun')
    const again = { branch: 'mine', baseBranch: 'main', title: 'Again', body: '', isDraft: false }
    // Creating a pull request for a branch that already has one returns the existing number
    // instead of failing or opening a second.
    expect(await call('ghCreatePr', again)).toMatchObject({ number: 1 })
  })

  it("doesn't show a colleague's pull request for the user's own branch of the same name", async () => {
    openOne({ author: 'grace' })
    const { project, call } = world
    // Polls once for the single branch and once for the whole project. These take different paths
    // through the host and must agree.
    const ofFix = async () => {
      const polls = await Promise.all([{ branch: 'fix' }, {}].map((poll) => call('ghPollPullRequests', poll)))
      return polls.map(({ prs }) => prs.fix?.number)
    }
    // As long as there is no local `fix`, nothing competes for the name, so the colleague's pull
    // request is shown.
    expect(await ofFix()).toEqual([1, 1])
    // The new local branch has neither an upstream nor a remote-tracking ref, so it only shares
    // its name with the colleague's.
    project.git('branch', 'fix')
    expect(await ofFix()).toEqual([undefined, undefined])
    // The branch was pushed without setting an upstream.
    project.git('update-ref', 'refs/remotes/origin/fix', 'fix')
    expect(await ofFix()).toEqual([1, 1])
  })

  it('finds the merged pull request of a branch without an upstream, whoever opened it', async () => {
    // Changes only the recorded state. Nothing is merged into `main`, so the history of `main`
    // doesn't contain the commit of `fix`.
    openOne({ author: 'grace' }).state = 'MERGED'
    const { project, call } = world
    const found = async () => (await call('ghPollPullRequests', { branch: 'fix' })).prs.fix?.number
    project.git('fetch', '--quiet', 'origin')
    // Restarts the local `fix` at the given commit. `--no-track` prevents an upstream, so only the
    // history can tell whether the branch belongs to the pull request. The empty commit makes its
    // tip differ from the one on the remote.
    const goOnAt = (start: string) => {
      project.git('switch', '--quiet', '--no-track', '--force-create', 'fix', start)
      project.git('commit', '--quiet', '--allow-empty', '--message=More')
    }
    // Started from `main`, the branch lacks the pull request's commit and is just a namesake.
    // Started from `origin/fix`, it contains that commit and is a continuation.
    goOnAt('origin/main')
    expect(await found()).toBeUndefined()
    goOnAt('origin/fix')
    expect(await found()).toBe(1)
  })

  it("finds the pull request of the user's fork in the original repository, but not those of other forks", async () => {
    const { project, forge, shop, call } = world
    openOne({ isCrossRepository: true, headRepository: 'eve/shop' })
    // The fork is served from the same folder as the original, so it has the branch `fix` too.
    // From the next line on, it is the project's `origin`.
    const fork = forge.serve('shop', shop.folder, 'Robin')
    project.git('remote', 'set-url', 'origin', 'https://github.com/Robin/shop.git')
    // The original has an open pull request from a branch `fix`, but that branch is in the fork of
    // `eve`.
    expect((await call('ghPollPullRequests', { branch: 'fix' })).prs).toEqual({})
    // An old pull request within the fork itself.
    fork.open({ title: 'Try it', head: 'fix' }).state = 'MERGED'
    expect((await call('ghPollPullRequests', { branch: 'fix' })).prs.fix).toMatchObject({ state: 'merged' })
    openOne({ isCrossRepository: true, headRepository: fork.nameWithOwner })
    // Polling the whole project reads the fork's own list, which has just the merged pull request.
    // That one might hide an open one in the original, so it is left out, and the client has to
    // ask for the branch by itself.
    expect((await call('ghPollPullRequests', {})).prs).toEqual({})
    // Asked for the branch, the host prefers the open pull request in the original to the merged
    // one in the fork.
    const { fix } = (await call('ghPollPullRequests', { branch: 'fix' })).prs
    expect(fix).toMatchObject({ number: 2, isCrossRepository: false })
    // Both repositories number their pull requests separately. The details can be found only
    // because the client sends back the repository along with the number 2.
    const { repository: forgeRepository } = fix!.source!
    expect((await call('forgeGetPrDetails', { ...pr, prNumber: 2, forgeRepository })).details.number).toBe(2)
  })

  it("says which remote has the branch of a colleague's pull request if the user works in a fork", async () => {
    const { project, call } = world
    project.git('remote', 'rename', 'origin', 'upstream')
    // This is the setting in which `gh` remembers the repository that pull requests go to. Without
    // it, the choice between the two remotes would be open.
    project.git('config', 'remote.upstream.gh-resolved', 'base')
    project.git('remote', 'add', 'origin', 'https://github.com/Robin/shop.git')
    openOne({ author: 'grace' })
    openOne({ isCrossRepository: true, headRepository: 'eve/shop' })
    openOne({ isCrossRepository: true, headRepository: 'Robin/shop' })
    // Only the head branch of the first pull request is in the repository behind `upstream`. The
    // third gets no remote either, although `origin` points to its repository.
    const { pullRequests } = await call('ghListPullRequests', {})
    const remotes = pullRequests.map(({ pr }) => [pr.number, pr.headRemote])
    expect(Object.fromEntries(remotes)).toEqual({ 1: 'upstream', 2: undefined, 3: undefined })
    // Of several pull requests whose branches have the same name, the user's own is shown.
    expect((await call('ghPollPullRequests', {})).prs.fix).toMatchObject({ number: 3 })
  })

  it('loads lists completely, or reports that there are more entries', async () => {
    // Copies with new ids and numbers are enough here, since lists don't need separate commits.
    const first = openOne()
    for (let number = 2; number <= 60; number += 1)
      world.shop.pullRequests.push({ ...first, id: `PR_${number}`, number })
    const open = await world.call('ghListPullRequests', {})
    expect([open.pullRequests.length, open.hasMore]).toEqual([60, false])

    // Adds 101 merged pull requests, one more than the list returns, so `hasMore` has to become
    // true. The 60 open ones above fit and must not set it.
    for (let number = 61; number <= 161; number += 1)
      world.shop.pullRequests.push({ ...first, id: `PR_${number}`, number, state: 'MERGED' })
    const merged = await world.call('forgeListPullRequestsInState', { state: 'merged' })
    expect([merged.pullRequests.length, merged.hasMore]).toEqual([100, true])

    // Checks have no `hasMore`, so all 130 must arrive, even if the host needs several requests
    // for them.
    const jobs = Array.from({ length: 130 }, (_, index) => [`job ${index}`, 'success'] as const)
    world.shop.run('fix', 'Matrix', Object.fromEntries(jobs))
    expect((await world.call('ghGetPrDetails', pr)).details.checks).toHaveLength(130)
  })

  it('reads a diff from Git if it is too large for the forge', async () => {
    // The diff has to be so large that the forge refuses to return it, because only then does the
    // host fetch the commits and compare them itself.
    world.shop.commit('fix', 'Add a list', { 'list.txt': 'line\n'.repeat(30_000) })
    const { headOid: expectedHeadSha } = world.shop.open({ title: 'Add a list', head: 'fix' })
    // Sets the project up like a mirror, where a plain fetch writes straight to the local
    // branches. The host's fetch must ignore this.
    world.project.git('config', 'remote.origin.fetch', '+refs/heads/*:refs/heads/*')
    const { diff } = await world.call('ghGetPrDiff', pr)
    expect(diff.match(/^\+line$/gm)).toHaveLength(30_000)
    // The refs fetched for the comparison must be gone afterwards.
    expect(world.project.git('for-each-ref', 'refs/quorvane')).toBe('')

    // After the merge, `main` contains the same lines, and a comparison with it would be empty.
    // The diff stays the same only if the host uses the recorded base commit.
    await world.call('ghMergePrAtHead', { ...pr, method: 'merge', admin: false, expectedHeadSha })
    expect(await world.call('ghGetPrDiff', pr)).toEqual({ diff })
  })

  it('merges only the commit that the user saw', async () => {
    const { headOid: expectedHeadSha } = openOne()
    const merge = (fields = {}) =>
      world.call('ghMergePrAtHead', { ...pr, method: 'squash', admin: false, expectedHeadSha, ...fields })
    // Moves the branch on after the user looked at it, so the expected commit is no longer the
    // newest.
    world.shop.commit('fix', 'One thing more', { 'total.txt': '43\n' })
    await expect(merge()).rejects.toThrow('The pull request has new commits. Reload it before you merge.')

    const newest = { expectedHeadSha: world.shop.resolve('fix')! }
    world.shop.rules.needsReview = true
    // Right after another merge, the forge doesn't know the merge status yet.
    world.shop.rules.looksUntilKnown = 2
    // The status becomes known after two looks, soon enough for the host to report the real
    // obstacle, the missing review. With five, as below, it gives up and asks the user to try
    // again.
    await expect(merge(newest)).rejects.toThrow(/base branch policy/)
    world.shop.rules.looksUntilKnown = 5
    await expect(merge(newest)).rejects.toThrow('Try again in a moment.')
    await merge({ ...newest, admin: true })
    expect(world.shop.git('show', 'main:total.txt')).toBe('43\n')
    const after = world.shop.resolve('main')
    // Without `admin`, a new merge would be refused because of the missing review. This call
    // succeeds because the pull request is already merged, and `main` must not move.
    await merge(newest) // A client retries the merge if it lost the first answer.
    expect(world.shop.resolve('main')).toBe(after)
  })

  it('adds a pull request to the merge queue if the repository has one', async () => {
    const { headOid: expectedHeadSha } = openOne()
    world.shop.rules.hasMergeQueue = true
    // A second press must neither fail nor take the pull request out of the queue. It stays open
    // until the queue merges it.
    for (const _press of ['first', 'again'])
      await world.call('ghMergePrAtHead', { ...pr, method: 'squash', admin: false, expectedHeadSha })
    const { pr: summary } = await world.call('ghGetPrDetails', pr)
    expect(summary).toMatchObject({ state: 'open', mergeStateStatus: 'QUEUED' })
  })

  it.each([
    ['addComment', 'ghPostPrComment', { body: 'Looks good' }],
    ['addPullRequestReview', 'ghSubmitPrReview', { decision: 'comment', body: 'Looks good' }],
  ] as const)('detects that %s succeeded although its answer was lost', async (mutation, name, fields) => {
    const opened = openOne()
    // Recognises the request that sends the text, in either of the two forms in which the mutation
    // may be written. Other requests, such as those that check the outcome, still get through.
    const isSending = (body: string) => body.includes(`done: ${mutation}`) || body.includes(`${mutation}(`)
    // The forge carries out the request, but its answer is lost. A single entry afterwards shows
    // that the host looked for the text instead of sending it twice.
    world.forge.failWhen(({ body }) => (isSending(body) ? 'cut' : undefined))
    await world.call(name, { ...pr, ...fields } as never)
    expect([...opened.comments, ...opened.reviews]).toMatchObject([{ body: 'Looks good' }])

    // If the forge becomes unreachable, the user sees an error and sends the comment again.
    let isGone = false
    // Once the text has been sent, all further requests are cut too, so the host can't find out
    // whether it arrived.
    world.forge.failWhen(({ body }) => {
      const isCut = isGone || isSending(body)
      isGone ||= isSending(body)
      return isCut ? 'cut' : undefined
    })
    const again = { ...pr, ...fields, body: 'Ship it' } as never
    await expect(world.call(name, again)).rejects.toThrow(/can't be reached/)
    world.forge.failWhen()
    // The forge already has the text from the failed attempt. Sending it again must recognise
    // that, so `Ship it` appears once, not twice.
    await world.call(name, again)
    expect([...opened.comments, ...opened.reviews]).toMatchObject([
      { body: 'Looks good' },
      { body: 'Ship it' },
    ])
  })

  it.each([
    ['the forge refused the request', 403, 'Your organization must approve this.'],
    ['a gateway error', 502, /can't be reached/],
  ])("reports that a pull request couldn't be closed after %s", async (_name, status, message) => {
    openOne()
    // Matches only requests that change something, so the reads before them succeed. Both cases
    // carry the same message, but only the refusal passes it on to the user. A gateway error is
    // reported as an unreachable forge.
    world.forge.failWhen(({ body }) =>
      body.includes('done: ') ? { status, message: 'Your organization must approve this.' } : undefined,
    )
    await expect(world.call('ghClosePr', pr)).rejects.toThrow(message)
  })

  it('sends a review with line comments, unless there are new commits', async () => {
    const opened = openOne({ author: 'grace' })
    const comments = [{ path: 'total.txt', side: 'RIGHT' as const, line: 1, body: 'Why 42?' }]
    const review = { ...pr, decision: 'request-changes' as const, body: '', comments }
    await world.call('forgeSubmitPrReviewDraft', { ...review, expectedHeadSha: opened.headOid })
    const { threads } = await world.call('ghGetPrReviewComments', pr)
    expect(threads).toMatchObject([
      { path: 'total.txt', line: 1, side: 'RIGHT', comments: [{ body: 'Why 42?' }] },
    ])
    // Adds a comment that isn't submitted yet to the existing thread, and a second thread that
    // consists only of such a comment. Neither may show up, so the answer must equal the earlier
    // one.
    const [thread] = opened.threads
    const begun = { ...thread!.comments[0]!, id: 'C_begun', state: 'PENDING' as const }
    thread!.comments.push(begun)
    opened.threads.push({ ...thread!, id: 'T_begun', comments: [begun] })
    expect(await world.call('ghGetPrReviewComments', pr)).toEqual({ threads })
    // Has the form of a commit id but isn't the head, as if the branch had moved since the user
    // wrote the review.
    const late = world.call('forgeSubmitPrReviewDraft', { ...review, expectedHeadSha: 'a'.repeat(40) })
    await expect(late).rejects.toThrow(/new commits/)
  })

  it('refuses to edit a comment that changed meanwhile or belongs to somebody else', async () => {
    const opened = openOne()
    const { id: commentId } = await world.call('ghPostPrComment', { ...pr, body: 'First' })
    const edit = (expectedBody: string, id = commentId) =>
      world.call('forgeEditPrComment', { ...pr, commentId: id, body: 'Second', expectedBody })
    // The client sends the text that it saw. If the comment now reads differently, the edit would
    // overwrite a change that the user doesn't know of.
    await expect(edit('Something else')).rejects.toThrow(/changed in the meantime/)
    await edit('First')
    expect(opened.comments[0]!.body).toBe('Second')
    // The text matches what the edit expects, so only the author can be the reason for the
    // refusal.
    opened.comments.push({ ...opened.comments[0]!, id: 'C_grace', author: 'grace' })
    await expect(edit('Second', 'C_grace')).rejects.toThrow("You can't edit this comment.")

    const react = (subjectId: string) =>
      world.call('forgeSetPrReaction', { ...pr, subjectId, content: 'HEART', reacted: true })
    // Reacting to somebody else's comment is allowed, unlike editing it.
    await react('C_grace')
    world.shop.commit('other', 'Something else', { 'other.txt': '1\n' })
    const other = world.shop.open({ title: 'Something else', head: 'other' })
    // This comment exists, but in the second pull request, while the call names the first.
    other.comments.push({ ...opened.comments[0]!, id: 'C_elsewhere' })
    await expect(react('C_elsewhere')).rejects.toThrow("This comment isn't part of the pull request.")
  })

  it('changes the state, labels, reviewers, reactions and viewed files', async () => {
    const opened = openOne()
    // Together these are 130 labels, which must all be listed. The quotes in the first name check
    // that names are escaped on the way to the forge.
    world.shop.labels.push(
      { id: 'L1', name: 'bug "1"', color: 'ff0000' },
      { id: 'L2', name: 'shop', color: '00ff00' },
      ...Array.from({ length: 128 }, (_, index) => ({ id: `M${index}`, name: `m${index}`, color: '0000ff' })),
    )
    expect((await world.call('forgeListPrLabelCandidates', pr)).labels).toHaveLength(130)
    await world.call('forgeSetPrLabels', { ...pr, add: ['bug "1"', 'shop'], remove: [] })
    await world.call('forgeSetPrLabels', { ...pr, add: [], remove: ['shop'] })
    await expect(world.call('forgeSetPrLabels', { ...pr, add: ['gone'], remove: [] })).rejects.toThrow(
      /no longer exists/,
    )

    const { reviewers } = await world.call('forgeListPrReviewerCandidates', pr)
    const [grace, team] = ['grace', 'team/shopkeepers'].map((login) =>
      reviewers.find((one) => one.login === login)!,
    )
    // Each call changes only the reviewers that it names: adding the team must keep `grace`, and
    // removing `grace` must keep the team.
    await world.call('forgeRequestPrReviewers', { ...pr, add: [grace!], remove: [] })
    await world.call('forgeRequestPrReviewers', { ...pr, add: [team!], remove: [] })
    await world.call('forgeRequestPrReviewers', { ...pr, add: [], remove: [grace!] })

    // Without a `subjectId`, the reaction goes to the pull request itself.
    await world.call('forgeSetPrReaction', { ...pr, content: 'HEART', reacted: true })
    await world.call('forgeConvertPrToDraft', pr)
    await world.call('ghMarkPrReady', pr)
    await world.call('ghClosePr', pr)
    await world.call('ghReopenPr', pr)
    await world.call('forgeEditPr', { ...pr, title: 'Fix totals', body: 'All of them' })
    expect(opened).toMatchObject({
      labels: ['bug "1"'],
      requested: ['team/shopkeepers'],
      reactions: [{ content: 'HEART', by: ['robin'] }],
      state: 'OPEN',
      title: 'Fix totals',
    })

    await world.call('forgeSetPrFileViewed', { ...pr, path: 'total.txt', fingerprint: 'ready:1:0:x' })
    // The marks must come back from the host's storage, not from its memory.
    await world.host.restart()
    const files = [{ path: 'total.txt', fingerprint: 'ready:1:0:x' }]
    expect(await world.call('forgeGetPrViewedFiles', pr)).toEqual({ storage: 'host', files })
  })

  it.each([false, true])('updates a branch from its base (rebase: %s)', async (rebase) => {
    const opened = openOne()
    // Moves `main` ahead after the pull request was opened, so its branch is now behind.
    const base = world.shop.commit('main', 'Go on', { 'more.txt': 'more\n' })
    world.shop.rules.needsNewestBase = true
    await world.call('ghUpdatePrBranch', { ...pr, rebase })
    // `headOid` is read only now and gives the new head. Whether by merge or by rebase, that head
    // must include the newest commit of `main`.
    expect(world.shop.isAncestor(base, opened.headOid)).toBe(true)
    expect((await world.call('ghGetPrDetails', pr)).pr?.mergeStateStatus).toBe('CLEAN')
  })

  it('reports a rate limit or a missing sign-in, and tries again on request', async () => {
    openOne()
    const poll = (fields = {}) => world.call('ghPollPullRequests', fields)
    const headers = { 'x-ratelimit-remaining': '0' }
    // A plain refusal has the status 403 too, so the status alone doesn't identify a rate limit.
    world.forge.failWhen(() => ({ status: 403, message: 'API rate limit exceeded', headers }))
    expect(await poll()).toMatchObject({ status: 'blocked', problem: { kind: 'rate-limit' } })
    world.forge.failWhen()
    // The forge works again, but the host still repeats the stored problem, because the pause
    // isn't over.
    expect(await poll()).toMatchObject({ status: 'blocked' })
    // `retry` skips the pause, and the success also removes it. Otherwise the next poll would
    // still report the rate limit instead of the missing sign-in.
    expect(await poll({ retry: true })).toMatchObject({ status: 'ready', prs: { fix: { number: 1 } } })

    world.forge.signOut()
    expect(await poll()).toMatchObject({ status: 'blocked', problem: { kind: 'authentication' } })
    // Lists don't take part in the pause. They report the problem as an error, and they work again
    // right after the sign-in.
    await expect(world.call('ghListPullRequests', {})).rejects.toThrow(/gh auth login/)
    world.forge.signIn()
    expect((await world.call('ghListPullRequests', {})).pullRequests).toHaveLength(1)
  })

  // Checks are an extra. If the account may not see them, the pull request itself must still be
  // returned.
  it.each(['all', 'each'] as const)(
    'returns pull requests without their checks if the forge hides %s of them',
    async (hidesChecks) => {
      openOne()
      world.shop.run('fix', 'Tests', { unit: 'success' })
      world.shop.rules.hidesChecks = hidesChecks
      expect((await world.call('ghListPullRequests', {})).pullRequests).toHaveLength(1)
      expect((await world.call('ghGetPrDetails', pr)).details).toMatchObject({ checks: [] })
    },
  )

  // A client may hold an old source after the project's remote changed. The host compares the two
  // and refuses, rather than act on a repository that the project doesn't point to.
  it("refuses requests about another repository than the project's", async () => {
    const elsewhere = world.call('forgeGetPrDetails', { ...pr, forgeRepository: 'team/secrets' })
    await expect(elsewhere).rejects.toThrow(/now belongs to another repository/)
  })
})
