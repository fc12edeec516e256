import { expect, it } from 'vitest'
import { parseGitRemoteUrl } from './gitRemote.ts'

it.each([
  ['git@forge.example:owner/repo.git', 'https://forge.example', 'owner/repo'],
  ['ssh://git@Forge.Example:2222/owner/repo.git/', 'https://forge.example', 'owner/repo'],
  ['http://user:secret@forge.example:8080/group/sub/repo', 'https://forge.example:8080', 'group/sub/repo'],
  ['git@ssh.dev.azure.com:v3/my%20org/project/repo', 'https://dev.azure.com/my%20org', 'project/repo'],
  ['https://org@dev.azure.com/org/my%20project/_git/repo', 'https://dev.azure.com/org', 'my project/repo'],
  [
    'https://org.visualstudio.com/Collection/project/_git/repo',
    'https://org.visualstudio.com',
    'project/repo',
  ],
])('finds the repository $2 of $1 in the remote URL %s', (address, host, path) => {
  expect(parseGitRemoteUrl(address, 'origin')).toEqual({ host, path, remote: 'origin' })
})

it.each([
  'https://forge.example/repo',
  'https://forge.example/owner/../other/repo',
  'https://forge.example/owner/%2e%2E/other/repo',
  'git@forge.example:../owner/repo',
  'https://forge.example/owner/re%2Fpo',
  'https://forge.example/owner/re%0Apo',
  'https://forge.example/owner//repo',
  'https://forge.example/owner/%zz',
  'https://org.visualstudio.com/_git/repo',
  'git+ssh://forge.example/owner/repo',
  'file:///home/me/repo',
  '/home/me/repo',
  '../owner/repo',
  'C:/code/owner/repo',
  'C:\\code\\repo',
  'ext::sh -c touch% /tmp/x',
  '',
])('finds no repository in the remote URL %s', (address) => {
  expect(parseGitRemoteUrl(address, 'origin')).toBeNull()
})
