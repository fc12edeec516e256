import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { AgentStatusSchema } from '../../../contracts/records/agents/agentStatus.ts'
import { AskedConfirmation } from '../../../frame/controls/AskedConfirmation.tsx'
import { testProject, testThread } from '../../../state/app/testStore.ts'
import '../../../theme/theme.css'
import { ProviderSwitchDialog } from './ProviderSwitchDialog.tsx'

it('asks before it drops a prompt, but not for the one that it proposes', async () => {
  const onClose = vi.fn()
  const agent = { kind: 'qwen', label: 'Qwen', installed: true, authState: 'authenticated', capabilities: {} }
  const project = testProject('p1')
  await render(
    <>
      <ProviderSwitchDialog
        thread={testThread('t1')}
        project={project}
        projectLocation={project.location}
        installedAgents={[AgentStatusSchema.parse(agent)]}
        onClose={onClose}
      />
      <AskedConfirmation />
    </>,
  )
  const prompt = page.getByRole('textbox')
  await expect.element(prompt).toHaveTextContent('Continue where the conversation left off.')
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => onClose).toHaveBeenCalledOnce()

  await prompt.fill('Mend the ovens')
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Discard' }).click()
  await expect.poll(() => onClose).toHaveBeenCalledTimes(2)
})
