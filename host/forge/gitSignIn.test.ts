import { chmodSync, existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { git } from '../git/git.ts'
import { testFolder } from '../git/testRepository.ts'
import { hasGh } from '../testing/forge/startForge.ts'
import { startHostWithForge } from '../testing/forge/startHostWithForge.ts'

/** Requests and confirms credentials as Git does when it connects to a remote. */
const HOOK = `#!/bin/sh
printf 'protocol=https\\nhost=%s\\n\\n' $(cat .git/asked) | git credential fill >.git/answer || exit 1
git credential approve <.git/answer
`

it.skipIf(!hasGh)('lets Git sign in with the credentials of `gh` if the user has no others', async () => {
  const user = testFolder()
  const [own, kept] = [join(user.path, 'own'), join(user.path, 'kept')]
  // The user's own credential helper: `get` prints the file `own`, and `store` appends to `kept`.
  // Deleting `own` makes it answer nothing.
  const helper = `!f() { test $1 != get || cat '${own}'; test $1 != store || cat >>'${kept}'; }; f`
  user.write({ settings: `[credential]\nhelper = "${helper}"\n`, own: 'username=me\npassword=own\n' })
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(user.path, 'settings'))
  vi.stubEnv('GH_ENTERPRISE_TOKEN', 'of-a-company')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { project, call } = await startHostWithForge()
  project.git('remote', 'add', 'other', 'https://elsewhere.example/team/shop.git')
  project.write({ '.git/asked': 'github.com' })
  for (const name of ['pre-push', 'post-checkout']) {
    project.write({ [`.git/hooks/${name}`]: HOOK })
    chmodSync(join(project.path, '.git/hooks', name), 0o755)
  }
  const answer = () => /password=.*/.exec(readFileSync(join(project.path, '.git/answer'), 'utf8'))?.[0]
  const push = async (branch: string) => {
    project.git('branch', branch)
    await call('gitPush', { remote: 'origin', branch })
    return answer()
  }
  expect(await push('one')).toBe('password=own')
  // `rmSync` throws if a file is missing, so this also proves that the user's helper was asked to
  // store the first password.
  for (const path of [own, kept]) rmSync(path)
  expect(await push('two')).toBe('password=made-up')
  // Clear the recorded password. Switching branches must request it again, because Git LFS downloads large
  // files during the checkout.
  project.write({ '.git/answer': '' })
  await git(project.path, ['switch', 'two'])
  expect(answer()).toBe('password=made-up')
  // The password from `gh` must not reach the user's own helper, which would have created this
  // file again.
  expect(existsSync(kept)).toBe(false)
  user.write({ own: 'username=me\npassword=own again\n' })
  expect(await push('three')).toBe('password=own again')
  rmSync(own)
  // `gh` has a token in its environment but no account for this host, so the token must not be
  // offered here.
  project.write({ '.git/asked': 'elsewhere.example' })
  await expect(push('four')).rejects.toThrow('sign in')
})
