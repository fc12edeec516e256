/*
 * Runs the marketplace procedures against a small HTTP server on the loopback address, which the
 * two stubbed environment variables point to. Each test starts that server with the files its
 * download should contain, then calls procedures and checks the files on disk or the error code.
 * The server has to be started before the first call, because the addresses are read from the
 * environment for each request.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { hostForFolders, testFolder } from '../git/testRepository.ts'

const { call } = hostForFolders()

/** Starts a server that answers like skills.sh. */
async function startSite(files: { path: string; contents: string }[]) {
  const server = createServer(({ url = '' }, response) => {
    // The less used skill comes first, so the results are only in the right order if they were
    // sorted by installs. The last entry has a source with two slashes, which isn't of the form
    // `owner/repository`, and must be dropped.
    const found = [
      { id: 'team/skills/tables', name: 'Tables', source: 'team/skills', installs: 3 },
      { id: 'team/skills/big', name: 'Big Tables', source: 'team/skills', installs: 900 },
      { id: 'odd', name: 'Odd', source: '../../etc' },
    ]
    // Compares the whole URL, so a change in how the query or the limit is written leads to a 404
    // and fails the test.
    if (url === '/api/search?q=tables&limit=100') response.end(JSON.stringify({ skills: found }))
    else if (url === '/api/download/team/skills/big-tables') response.end(JSON.stringify({ files, hash: '' }))
    else response.writeHead(404).end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  for (const name of ['SKILLS_API_URL', 'SKILLS_DOWNLOAD_URL']) vi.stubEnv(name, address)
  // Runs even if the test fails, so neither the variables nor the server leak into the next one.
  onTestFinished(() => {
    vi.unstubAllEnvs()
    server.close()
  })
}

const install = (marketplaceSkillId: string, folder: ReturnType<typeof testFolder>) =>
  call('installMarketplaceSkill', {
    marketplace: 'skills-sh',
    marketplaceSkillId,
    projectLocation: folder.location,
    destinationScope: 'project',
    availability: 'shared',
    replace: false,
  })

it('finds skills on the marketplace and installs one', async () => {
  await startSite([
    { path: 'SKILL.md', contents: '---\nname: big-tables\ndescription: Sets tables\n---\nSteps' },
    { path: 'docs/more.md', contents: 'More' },
    { path: 'set.sh', contents: '#!/bin/sh\necho Set' },
  ])
  const { skills } = await call('listSkillMarketplace', {
    marketplace: 'skills-sh',
    sort: 'rank',
    query: 'tables',
  })
  expect(skills.map(({ id, rank }) => [id, rank])).toEqual([
    ['team/skills/big-tables', 1],
    ['team/skills/tables', 2],
  ])
  const project = testFolder()
  await install(skills[0]!.id, project)
  const installed = join(project.path, '.agents/skills/big-tables')
  expect(project.read('.agents/skills/big-tables/docs/more.md')).toBe('More')
  // Starting the script by its path only works if it was installed as executable, which its `#!`
  // line should cause.
  expect(execFileSync(join(installed, 'set.sh'), { encoding: 'utf8' })).toBe('Set\n')
  await expect(install(skills[0]!.id, project)).rejects.toMatchObject({ code: 'skill_exists' })
  // The search finds this skill, but the server has no download for it and answers 404.
  await expect(install(skills[1]!.id, project)).rejects.toMatchObject({ code: 'not_found' })
})

it('refuses a skill with files outside its own folder', async () => {
  // Four levels up from `.agents/skills/big-tables` in the temporary home is the folder that
  // contains this home.
  await startSite([{ path: '../../../../quorvane-outside', contents: 'x' }])
  await expect(install('team/skills/big-tables', testFolder())).rejects.toMatchObject({
    code: 'skill_invalid',
  })
})
