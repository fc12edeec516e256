import { rmSync } from 'node:fs'
import { expect, it, onTestFinished } from 'vitest'
import { PrSummarySchema } from '../../renderer/contracts/records/git/pullRequest.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { testFolder, testRepository } from '../git/testRepository.ts'
import { installStandInGh } from '../testing/installStandInGh.ts'

async function withRemote(url: string) {
  const [bin, repository] = [testFolder(), testRepository({ 'a.txt': 'a\n' })]
  const opened = installStandInGh(bin.path)
  repository.git('remote', 'add', 'origin', url)
  const host = await startTestHost({ agentPath: bin.path })
  onTestFinished(async () => {
    await host.stop()
    for (const { path } of [bin, repository]) rmSync(path, { recursive: true })
  })
  const request = { projectLocation: repository.location, branch: 'fix', baseBranch: 'main', title: 'Fix it' }
  return { opened, create: (fields = {}) => host.client.call('ghCreatePr', { ...request, ...fields }) }
}

it('opens one pull request, however often it is asked, with a text too long for an argument', async () => {
  const { opened, create } = await withRemote('git@github.com:team/shop.git')
  // Nine characters repeated 20,000 times make 180,000, more than Linux accepts in one argument.
  // The quotes and the `$(why)` would also be altered if a shell ever interpreted the text.
  const body = '"$(why)"\n'.repeat(20_000)
  const first = PrSummarySchema.parse(await create({ body, isDraft: true }))
  expect(first).toMatchObject({
    number: 7,
    state: 'draft',
    baseBranch: 'main',
    source: { repository: 'team/shop' },
  })
  // The second request has neither body nor draft flag, yet must return the existing pull request
  // unchanged.
  expect(await create()).toEqual(first)
  expect(opened()).toMatchObject([{ headRefName: 'fix', title: 'Fix it', body, draft: true }])
})

it.each([
  ['what the forge refuses', 'https://github.com/team/shop', { title: 'refused' }, /^No commits between/],
  [
    'a host that nobody signed in to',
    'https://elsewhere.example/team/shop',
    {},
    /not signed in to elsewhere/,
  ],
  ['a remote that is a folder', '/srv/shop.git', {}, /no remote on a code forge/],
])('says why it opens none: %s', async (_name, url, fields, message) => {
  // The remote's URL decides how far a request gets: the folder fails before an account is sought,
  // the unknown host at the account, and the refused title only at the forge.
  const { opened, create } = await withRemote(url)
  await expect(create(fields)).rejects.toThrow(message)
  expect(opened()).toEqual([])
})
