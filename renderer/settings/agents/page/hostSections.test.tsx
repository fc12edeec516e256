/*
 * Tests two sections of the agent page in a browser, with an adapter whose procedure calls are
 * answered by a mock. The answers are queued in call order, so a test fixes both what the host
 * says and when it says it. One test follows a refused change through the fresh read to the next
 * change, the other an update through to the offer to uninstall.
 */
import type { ReactNode } from 'react'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { NATIVE_ENVIRONMENT } from '../../../contracts/records/agents/agentEnvironment.ts'
import { AgentHostAdapterProvider } from '../host/agentHostContext.tsx'
import { testAdapter } from '../host/testAdapter.ts'
import { AgentHookPluginSection } from './AgentHookPluginSection.tsx'
import { NativeMcpSetupSection } from './NativeMcpSetupSection.tsx'

/*
 * The end-to-end tests don't cover these sections. The app's own host doesn't even support hook plugins,
 * which report what an agent does in a terminal.
 */

const agent = { agentKind: 'codex', env: NATIVE_ENVIRONMENT }
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * The sections get their host from context, so they have to be wrapped in the provider. The cast
 * is needed because a bare mock doesn't have the typed signature of the procedure call.
 */
async function show(section: ReactNode, callProcedure: ReturnType<typeof vi.fn>) {
  await render(
    <AgentHostAdapterProvider host={testAdapter({ callProcedure: callProcedure as never })}>
      {section}
    </AgentHostAdapterProvider>,
  )
}

it("reloads an agent's MCP servers if the host refuses a change because they are outdated", async () => {
  const candidate = {
    id: 'docs',
    name: 'Docs',
    target: 'user',
    eligible: true,
    conflict: false,
    installed: false,
  }
  // Has no revision on purpose: each queued answer adds its own, which shows on which read a
  // change was based.
  const setup = {
    supported: true,
    installedNames: [],
    modifiedNames: [],
    candidates: [candidate, { ...candidate, id: 'db', name: 'Db', conflict: true }],
  }
  // The answers are, in order: the first read, the refused installation, the read after it and the
  // removal. An extra call in between would shift all later answers.
  const call = vi
    .fn()
    .mockResolvedValueOnce({ ...setup, revision: 'first' })
    .mockRejectedValueOnce(new Error('The file has changed.'))
    .mockResolvedValueOnce({ ...setup, revision: 'second', installedNames: ['Old'] })
    .mockResolvedValueOnce({ ...setup, revision: 'third' })
  await show(<NativeMcpSetupSection {...agent} />, call)
  await page.getByText("MCP servers in the agent's own configuration").click()
  // Db is eligible like Docs, so this shows that a conflict alone disables the checkbox.
  await expect.element(page.getByRole('checkbox', { name: /^Db/ })).toBeDisabled()
  await page.getByText(/^Docs/).click()
  await button('Install selected').click()
  expect(call).toHaveBeenNthCalledWith(2, 'applyNativeMcpSetup', {
    ...agent,
    revision: 'first',
    installIds: ['docs'],
    removeNames: [],
  })

  // Only the second read lists Old, so this click waits for the reload. The revision 'second'
  // below then shows that the outdated one isn't used again.
  await button('Remove Old').click()
  expect(call).toHaveBeenLastCalledWith('applyNativeMcpSetup', {
    ...agent,
    revision: 'second',
    installIds: [],
    removeNames: ['Old'],
  })
  // Docs was selected before the refusal, so the disabled button shows that the selection was
  // emptied.
  await expect.element(button('Install selected')).toBeDisabled()
})

it('updates an outdated hook plugin, and then offers to uninstall it', async () => {
  const status = {
    ...agent,
    supported: true,
    installed: true,
    version: '1',
    bundledVersion: '2',
    canUninstall: true,
  }
  // The first answer is a list of statuses, the second a single one. Its version 2 equals the
  // bundled version, so there is nothing left to update.
  const call = vi
    .fn()
    .mockResolvedValueOnce([status])
    .mockResolvedValueOnce({ status: { ...status, version: '2' } })
  await show(<AgentHookPluginSection {...agent} agentLabel="Codex" />, call)
  await button('Update').click()
  await expect.element(button('Uninstall')).toBeVisible()
  expect(call).toHaveBeenLastCalledWith('installAgentHookPlugin', agent)
})
