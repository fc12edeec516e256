/*
 * Checks which permissions the schedule editor displays when the draft has none selected, and that
 * the description beneath them matches. It renders the controls in a browser with a test agent.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { testAgent, testCapabilities } from '../../../agents/testAgent.ts'
import '../../../composer/providers/acpGeneric.ts'
import { createScheduleDraft } from '../scheduleDraft.ts'
import { ScheduleAgentControls } from './ScheduleAgentControls.tsx'

it.each([
  ['a mode in which the agent asks', ['auto', 'approve'], 'approve', /the run waits for you/],
  ['that the agent never asks', ['turbo', 'build'], 'turbo', /without asking you/],
])('a schedule without selected permissions shows %s', async (_name, ids, shown, consequence) => {
  const approvalPolicies = ids.map((id) => ({ id, label: id }))
  // The first id is the default. In the first case 'approve' is shown although 'auto' is the
  // default, while in the second the default 'turbo' stays.
  const capabilities = testCapabilities(['m'], { approvalPolicies, defaultApprovalPolicy: ids[0]! })
  const agent = testAgent('acp-generic:goose', capabilities)
  await render(
    <ScheduleAgentControls draft={createScheduleDraft(agent)} agents={[agent]} onChange={() => undefined} />,
  )
  await expect.element(page.getByRole('button', { name: shown })).toBeVisible()
  await expect.element(page.getByText(consequence)).toBeVisible()
})
