import { beforeEach, describe, expect, it } from 'vitest'
import { hasGh } from '../../testing/forge/startForge.ts'
import { startHostWithForge } from '../../testing/forge/startHostWithForge.ts'

describe.skipIf(!hasGh)('a new pull request', () => {
  let world: Awaited<ReturnType<typeof startHostWithForge>>
  const request = { branch: 'fix', baseBranch: 'main', title: 'Fix it', body: '', isDraft: false }
  beforeEach(async () => {
    world = await startHostWithForge()
    world.shop.commit('fix', 'Fix it', { 'a.txt': 'b\n' })
  })

  it('is opened once, however often it is asked, with a text too long for an argument', async () => {
    const body = '"$(why)"\n'.repeat(7000)
    const first = await world.call('ghCreatePr', { ...request, body, isDraft: true })
    expect(first).toMatchObject({ number: 1, state: 'draft', source: { repository: 'team/shop' } })
    expect(await world.call('forgeCreatePr', request)).toEqual(first)
    expect(world.shop.pullRequests).toMatchObject([
      { head: 'fix', base: 'main', title: 'Fix it', body, isDraft: true },
    ])
  })

  it.each([
    ['what the forge refuses', 'https://github.com/team/shop.git', { branch: 'main' }, /^No commits between/],
    ['a host that nobody signed in to', 'https://elsewhere.example/team/shop', {}, /Run gh auth login/],
    ['a remote that is a folder', '/srv/shop.git', {}, /no remote on a code forge/],
  ])('says why there is none: %s', async (_name, url, fields, message) => {
    world.project.git('remote', 'set-url', 'origin', url)
    await expect(world.call('ghCreatePr', { ...request, ...fields })).rejects.toThrow(message)
    expect(world.shop.pullRequests).toEqual([])
  })
})
