import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { hasGh } from '../testing/forge/startForge.ts'
import { startHostWithForge } from '../testing/forge/startHostWithForge.ts'

const HOOK = `#!/bin/sh
for host in github.com elsewhere.example; do
  printf 'protocol=https\\nhost=%s\\n\\n' $host | git credential fill 2>/dev/null | grep word
done > .git/answers
exit 0
`

it.skipIf(!hasGh)(
  'pushes with the sign-in of `gh` where the user has no other, and only to its hosts',
  async () => {
    const settings = join(testFolder().path, 'settings')
    writeFileSync(settings, '')
    vi.stubEnv('GIT_CONFIG_GLOBAL', settings)
    vi.stubEnv('GH_ENTERPRISE_TOKEN', 'of-a-company')
    onTestFinished(() => void vi.unstubAllEnvs())
    const { project, call } = await startHostWithForge()
    project.git('remote', 'add', 'other', 'https://elsewhere.example/team/shop.git')
    project.write({ '.git/hooks/pre-push': HOOK })
    chmodSync(join(project.path, '.git/hooks/pre-push'), 0o755)
    const push = async (branch: string) => {
      project.git('branch', branch)
      await call('gitPush', { remote: 'origin', branch })
      return readFileSync(join(project.path, '.git/answers'), 'utf8')
    }
    expect(await push('one')).toBe('password=made-up\n')
    writeFileSync(
      settings,
      '[credential "https://github.com"]\nhelper = "!echo username=me; echo password=own; :"\n',
    )
    expect(await push('two')).toBe('password=own\n')
  },
)
