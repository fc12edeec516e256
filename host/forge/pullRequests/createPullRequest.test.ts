import { beforeEach, describe, expect, it } from 'vitest'
import { hasGh } from '../../testing/forge/startForge.ts'
import { startHostWithForge } from '../../testing/forge/startHostWithForge.ts'

describe.skipIf(!hasGh)('a new pull request', () => {
  let world: Awaited<ReturnType<typeof startHostWithForge>>
  // A valid request on which the tests build. They override single fields by spreading it.
  const request = { branch: 'fix', baseBranch: 'main', title: 'Fix it', body: '', isDraft: false }
  // Each test needs a new forge, since the tests rely on pull request numbers that start at 1 and
  // on the full list of pull requests.
  beforeEach(async () => {
    world = await startHostWithForge()
    world.shop.commit('fix', 'Fix it', { 'a.txt': 'b\n' })
  })

  it('is created only once if requested twice, and may have a very long description', async () => {
    // 63,000 characters with quotes and a command substitution, which must arrive unchanged.
    const body = '"$(why)"\n'.repeat(7000)
    const first = await world.call('ghCreatePr', { ...request, body, isDraft: true })
    expect(first).toMatchObject({ number: 1, state: 'draft', source: { repository: 'team/shop' } })
    // The second request has another description and isn't a draft, yet it returns the first pull
    // request unchanged. It also uses the other name of the procedure.
    expect(await world.call('forgeCreatePr', request)).toEqual(first)
    expect(world.shop.pullRequests).toMatchObject([
      { head: 'fix', base: 'main', title: 'Fix it', body, isDraft: true },
    ])
  })

  it("is opened in the default repository of `gh` if the user's branches are in a fork", async () => {
    const { project, shop, call } = world
    project.git('remote', 'rename', 'origin', 'upstream')
    // This is how `gh` records a default repository: `base` means the repository of this remote
    // itself.
    project.git('config', 'remote.upstream.gh-resolved', 'base')
    project.git('remote', 'add', 'origin', 'https://github.com/Robin/shop.git')
    // A pull request from a stranger's fork whose branch has the same name. It takes number 1 and
    // must not be mistaken for the user's own, neither when creating nor when looking up the
    // branch.
    shop.open({ title: 'Somebody else', head: 'fix', isCrossRepository: true, headRepository: 'eve/shop' })
    const created = await call('ghCreatePr', request)
    expect(created).toMatchObject({
      number: 2,
      isCrossRepository: false,
      source: { repository: 'team/shop' },
    })
    expect(created.source).not.toHaveProperty('remote')
    expect(shop.pullRequests[1]).toMatchObject({ headRepository: 'Robin/shop' })
    expect(await call('ghGetPrForBranch', { branch: 'fix' })).toMatchObject({ number: 2 })
    expect(await call('ghGetPrDetails', { prNumber: 2 })).toMatchObject({ pr: { isCrossRepository: false } })
  })

  it.each([
    ['tracks the fork', 'mine/fix'],
    ['still tracks the branch that it was created from', 'origin/main'],
  ])(
    'targets the cloned repository if the user has added a fork, and the branch %s',
    async (_name, followed) => {
      const { project, forge, shop, call } = world
      // The fork serves the same folder as the original, so both have the same commits.
      forge.serve('shop', shop.folder, 'Robin')
      project.git('remote', 'add', 'mine', 'https://github.com/Robin/shop.git')
      // Pushes go to the fork even in the case where the branch tracks `origin/main`.
      project.git('config', 'remote.pushDefault', 'mine')
      project.git('branch', 'fix')
      // Writes the remote-tracking refs directly, without a fetch. `--set-upstream-to` below fails
      // if the ref doesn't exist.
      for (const ref of ['origin/main', 'mine/fix']) project.git('update-ref', `refs/remotes/${ref}`, 'fix')
      project.git('branch', '--quiet', '--set-upstream-to', followed, 'fix')
      expect(await call('ghCreatePr', request)).toMatchObject({ source: { repository: 'team/shop' } })
      expect(shop.pullRequests).toMatchObject([{ headRepository: 'Robin/shop' }])
      expect(await call('ghGetPrForBranch', { branch: 'fix' })).toMatchObject({ number: 1 })
      // These requests don't name the branch. Their answers must still show that the pull request comes from
      // the user's own fork.
      const pr = { isCrossRepository: false, source: { remote: 'mine' } }
      expect(await call('ghGetPrDetails', { prNumber: 1 })).toMatchObject({ pr })
      // The list has to recognize the user's own fork too, although the request says nothing about
      // a branch.
      expect((await call('ghListPullRequests', {})).pullRequests).toMatchObject([{ pr }])
    },
  )

  it('targets the cloned repository if the user has added a fork, even if both were renamed', async () => {
    const { project, forge, shop, call } = world
    // The remotes below keep the former names, while the forge records pull requests under the
    // current ones. The two must be matched for the fork to be recognized as the remote `mine`.
    shop.formerName = 'team/stall'
    forge.serve('shop', shop.folder, 'Robin').formerName = 'rob/stall'
    project.git('remote', 'set-url', 'origin', 'https://github.com/team/stall.git')
    project.git('remote', 'add', 'mine', 'https://github.com/rob/stall.git')
    project.git('branch', 'fix')
    project.git('update-ref', 'refs/remotes/mine/fix', 'fix')
    project.git('branch', '--quiet', '--set-upstream-to', 'mine/fix', 'fix')
    await call('ghCreatePr', request)
    expect(shop.pullRequests).toMatchObject([{ headRepository: 'Robin/shop' }])
    expect(await call('ghGetPrForBranch', { branch: 'fix' })).toMatchObject({ number: 1 })
    const pr = { isCrossRepository: false, source: { remote: 'mine' } }
    expect((await call('ghListPullRequests', {})).pullRequests).toMatchObject([{ pr }])
  })

  // The first value only completes the test's title. The other two are the names that the remotes
  // use for the original and the fork.
  it.each([
    ['', 'team/shop', 'robin/shop'],
    [' (both were renamed)', 'team/booth', 'rob/booth'],
  ])(
    'needs a default repository in `gh` if the remotes are a fork and its original%s',
    async (_name, original, own) => {
      const { project, forge, shop, call } = world
      const fork = forge.serve('shop', shop.folder, 'robin')
      // Only in the second case do the remotes use names that the forge no longer has as current
      // ones.
      if (original !== 'team/shop') [shop.formerName, fork.formerName] = [original, own]
      project.git('remote', 'rename', 'origin', 'upstream')
      project.git('remote', 'set-url', 'upstream', `https://github.com/${original}.git`)
      project.git('remote', 'add', 'origin', `https://github.com/${own}.git`)
      // With a fork as `origin` and its original as `upstream`, either could be meant, so the host
      // asks instead of guessing.
      await expect(call('ghCreatePr', request)).rejects.toThrow('gh repo set-default')
      project.git('config', 'remote.origin.gh-resolved', 'base')
      await call('ghCreatePr', request)
      // The default was set on `origin`, so the fork gets the pull request and the original stays
      // empty.
      expect([shop.pullRequests, fork.pullRequests]).toMatchObject([[], [{ head: 'fix' }]])
    },
  )

  it("needs a default repository in `gh` if the user's fork has never had a pull request", async () => {
    const { project, forge, shop, call } = world
    const fork = forge.serve('shop', shop.folder, 'robin')
    project.git('remote', 'set-url', 'origin', 'https://github.com/robin/shop.git')
    await expect(call('ghCreatePr', request)).rejects.toThrow('gh repo set-default')
    // The original has no remote here, so the setting names the repository instead of saying
    // `base`.
    project.git('config', 'remote.origin.gh-resolved', 'team/shop')
    await call('ghCreatePr', request)
    expect([shop.pullRequests, fork.pullRequests]).toMatchObject([[{ headRepository: 'robin/shop' }], []])

    project.git('config', '--unset', 'remote.origin.gh-resolved')
    // One pull request in the fork, even a merged one, is enough for the fork to be the target
    // without a default.
    fork.open({ title: 'Try it', head: 'fix' }).state = 'MERGED'
    await call('ghCreatePr', request)
    // The merged one and the new one.
    expect(fork.pullRequests).toHaveLength(2)
  })

  it('targets a renamed main branch by its new name, also when requested again', async () => {
    // The request still names `main`, which is no longer the branch's name on the forge.
    world.shop.renameBranch('main', 'trunk')
    const created = await world.call('ghCreatePr', request)
    expect(created).toMatchObject({ number: 1, baseBranch: 'trunk' })
    expect(await world.call('ghCreatePr', request)).toEqual(created)
    expect(world.shop.pullRequests).toHaveLength(1)
  })

  // Each case gives the URL of `origin`, the fields that differ from the valid request, and the
  // expected message. In the first case, the branch and its base are both `main`, so there is
  // nothing to merge.
  it.each([
    ['the forge refuses it', 'https://github.com/team/shop.git', { branch: 'main' }, /^No commits between/],
    [
      'the target branch was never pushed',
      'https://github.com/team/shop.git',
      { baseBranch: 'next' },
      'The branch "next" isn\'t on the remote yet.',
    ],
    [
      'the user is not signed in to the forge',
      'https://elsewhere.example/team/shop',
      {},
      /Run gh auth login/,
    ],
    ['the remote is a folder', '/srv/shop.git', {}, /no remote on a code forge/],
  ])("reports why it can't be created: %s", async (_name, url, fields, message) => {
    world.project.git('remote', 'set-url', 'origin', url)
    await expect(world.call('ghCreatePr', { ...request, ...fields })).rejects.toThrow(message)
    // An error must not leave a pull request behind.
    expect(world.shop.pullRequests).toEqual([])
  })
})
