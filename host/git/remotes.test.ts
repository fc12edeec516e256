import { expect, it, onTestFinished, vi } from 'vitest'
import { describeRemote } from './remotes.ts'
import { testFolder } from './testRepository.ts'

const SSH = `Host *
  User git
Host github-work github-other
  IdentityFile ~/.ssh/work
  HostName github.com
Host forge.example
  HostName 10.0.0.5
`

it.each([
  ['git@github-work:team/shop.git', 'https://github.com/team/shop'],
  ['ssh://git@ssh.github.com:443/team/shop.git', 'https://github.com/team/shop'],
  ['git@forge.example:team/shop.git', 'https://forge.example/team/shop'],
  ['https://github-work/team/shop.git', 'https://github-work/team/shop'],
])('knows the forge behind %s', (url, expected) => {
  const home = testFolder()
  home.write({ '.ssh/config': SSH })
  vi.stubEnv('HOME', home.path)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(describeRemote({ name: 'origin', url })?.url).toBe(expected)
})
