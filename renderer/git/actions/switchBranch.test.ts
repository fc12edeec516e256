import { expect, it, vi } from 'vitest'
import { attachToastQueue } from '../../frame/toast/toast.ts'
import { installBrowserClientRuntime } from '../../runtime/clientRuntime.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { switchBranch } from './switchBranch.ts'

vi.mock('../../state/git/status/refreshProjectGitStatus.ts')
vi.mock('../rereadGitStatus.ts')

it('shows the error about a branch name until another name is accepted', async () => {
  const shown = new Set<unknown>()
  attachToastQueue({
    add({ content }) {
      shown.add(content.title)
      return content.title as string
    },
    close: (key) => void shown.delete(key),
  })
  const host = {
    async gitSwitchBranch({ branch }: { branch: string }) {
      if (branch.includes(' ')) throw new Error(`No ${branch}`)
    },
  }
  globalThis.quorvane = host as never
  installBrowserClientRuntime(host as never)
  const { id } = testProject('p1')
  useAppStore.setState({ projects: [testProject('p1')] })

  expect(await switchBranch(id, 'the fix', true)).toBe(false)
  expect([...shown]).toEqual(['No the fix'])
  expect(await switchBranch(id, 'fix', true)).toBe(true)
  expect([...shown]).toEqual([])
})
