/*
 * Renders the dialog for continuing a thread in another agent in a real browser page and drives it
 * as a user would. The first test covers closing with and without edits, the second which view is
 * preselected. `onClose` is a mock that unmounts nothing, so the first test can close the same
 * dialog twice.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { AgentStatusSchema } from '../../../contracts/records/agents/agentStatus.ts'
import { testAgent, testCapabilities } from '../../../agents/testAgent.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { AskedConfirmation } from '../../../frame/controls/AskedConfirmation.tsx'
import { testProject, testThread } from '../../../state/app/testStore.ts'
import '../../../theme/theme.css'
import { ProviderSwitchDialog } from './ProviderSwitchDialog.tsx'

it('asks before closing only if the user has edited the suggested prompt', async () => {
  const onClose = vi.fn()
  // Parsed by `AgentStatusSchema` below, so this object has to satisfy the schema.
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
  // The dialog holds a single textbox, so the role alone finds the prompt.
  const prompt = page.getByRole('textbox')
  await expect.element(prompt).toHaveTextContent('Continue where the conversation left off.')
  await page.getByRole('tab', { name: 'Fork a new thread' }).click()
  // Choosing a tab moves the focus into the prompt. Waiting for that also makes sure that Escape
  // is pressed from there.
  await expect.element(prompt).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  // The suggested text is untouched, so one Escape is enough.
  await expect.poll(() => onClose).toHaveBeenCalledOnce()

  await prompt.fill('Mend the ovens')
  await userEvent.keyboard('{Escape}')
  // This button belongs to `AskedConfirmation`, which is why it is rendered beside the dialog.
  await page.getByRole('button', { name: 'Discard' }).click()
  // The count includes the first close, so exactly one more call came from discarding.
  await expect.poll(() => onClose).toHaveBeenCalledTimes(2)
})

it('suggests the chat view for continuing a chat, even if the user last used the agent in a terminal', async () => {
  const capabilities = {
    ...testCapabilities(['oak']),
    presentationModes: ['gui' as const, 'terminal' as const],
  }
  // The stored preference contradicts the thread's own mode, so the test fails if the preference
  // wins.
  useSharedSettingsStore.setState({ lastPresentationModeByAgent: { qwen: 'terminal' } })
  const project = testProject('p1')
  await render(
    <ProviderSwitchDialog
      thread={testThread('t2', { presentationMode: 'gui' })}
      project={project}
      projectLocation={project.location}
      installedAgents={[testAgent('qwen', capabilities)]}
      onClose={vi.fn()}
    />,
  )
  await expect.element(page.getByRole('tab', { name: 'Chat' })).toHaveAttribute('aria-selected', 'true')
})
