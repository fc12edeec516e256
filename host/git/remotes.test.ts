/*
 * Checks which web address results from remotes that use SSH host aliases or short forms of URLs.
 * Each test points an environment variable at temporary settings and restores it afterwards.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { describeRemote, readRemotes } from './remotes.ts'
import { requireRepository } from './repository.ts'
import { testFolder, testRepository } from './testRepository.ts'

const SSH = `Host *
  User git
Host github-work github-other
  IdentityFile ~/.ssh/work
  HostName github.com
Host forge.example
  HostName 10.0.0.5
`

// An alias gives way to its HostName only if that is a known platform: github-work becomes
// github.com, but forge.example isn't shown as 10.0.0.5. HTTPS URLs skip the SSH settings.
it.each([
  ['git@github-work:team/shop.git', 'https://github.com/team/shop'],
  ['ssh://git@ssh.github.com:443/team/shop.git', 'https://github.com/team/shop'],
  ['git@forge.example:team/shop.git', 'https://forge.example/team/shop'],
  ['https://github-work/team/shop.git', 'https://github-work/team/shop'],
])('finds the web address of the remote %s', (url, expected) => {
  const home = testFolder()
  home.write({ '.ssh/config': SSH })
  vi.stubEnv('HOME', home.path)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(describeRemote({ name: 'origin', url })?.url).toBe(expected)
})

it("finds the web address of a remote that uses the user's insteadOf setting", async () => {
  const home = testFolder()
  home.write({ settings: '[url "git@github.com:"]\n  insteadOf = gh:\n' })
  vi.stubEnv('GIT_CONFIG_GLOBAL', `${home.path}/settings`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { path, git } = testRepository({ 'README.md': 'Bread' })
  git('remote', 'add', 'origin', 'gh:team/shop')
  const [remote] = await readRemotes(await requireRepository(path))
  expect(describeRemote(remote!)?.url).toBe('https://github.com/team/shop')
})
