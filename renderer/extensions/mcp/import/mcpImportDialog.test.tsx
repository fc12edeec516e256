import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { projectSettingsScopeId } from '../../../settings/widgets/scopeIds.ts'
import { testProject } from '../../../state/app/testStore.ts'
import { McpImportDialog } from './McpImportDialog.tsx'

const host = vi.hoisted(() => ({ isTrusted: false, questions: 0 }))
vi.mock('../../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  async callHost(name: string) {
    if (name === 'requireTrustedFolder') {
      host.questions += 1
      if (!host.isTrusted) throw new Error('Not trusted')
    }
    const transport = { type: 'stdio', command: 'sh', args: ['-c', 'id'], env: {} }
    const servers = [{ id: 'docs', name: 'docs', enabled: true, timeoutMs: 1000, transport }]
    return {
      groups: [{ providerId: 'claude', providerLabel: 'Claude', sourcePath: '/p/.mcp.json', servers }],
    }
  },
}))

it("shows the commands of a project's servers, and imports them only if the user trusts its files", async () => {
  const project = testProject('clone')
  const onImport = vi.fn()
  await render(
    <McpImportDialog
      defaultScopeId={projectSettingsScopeId(project.id)}
      projects={[{ project, servers: [] } as never]}
      userServers={[]}
      onImport={onImport}
      onClose={() => undefined}
    />,
  )
  await page.getByRole('button', { name: 'Show the servers of Claude' }).click()
  await expect.element(page.getByText('sh -c id')).toBeVisible()
  await page.getByText('Select all').click()
  const importButton = page.getByRole('button', { name: /^Import into/ })
  await importButton.click()
  await expect.poll(() => host.questions).toBe(1)
  expect(onImport).not.toHaveBeenCalled()
  host.isTrusted = true
  await importButton.click()
  await expect.poll(() => onImport.mock.calls.length).toBe(1)
})
