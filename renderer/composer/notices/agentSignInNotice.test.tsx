/*
 * Tests in a real browser that moving the focus out of a terminal makes the notice check the
 * agent's status.
 */
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { refreshAgentStatusOn } from '../../agents/statuses/detectAgents.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { AgentSignInNotice } from './AgentSignInNotice.tsx'

// With `spy`, the module keeps its real exports but they can be observed and replaced one by one.
vi.mock('../../agents/statuses/detectAgents.ts', { spy: true })

it('checks again whether the agent is signed in when the user leaves a terminal', async () => {
  const look = vi.mocked(refreshAgentStatusOn).mockResolvedValue(undefined)
  // Contains only the fields that this test needs, hence the cast.
  const agentStatus = { kind: 'claude', label: 'Claude', capabilities: {} } as unknown as AgentStatus
  const { container } = await render(
    <>
      <div className="xterm">
        <textarea aria-label="Terminal" />
      </div>
      <textarea aria-label="Message" />
      <AgentSignInNotice agentStatus={agentStatus} threadId="t1" />
    </>,
  )
  // In document order, so the terminal's field comes first.
  const [terminal, message] = container.querySelectorAll('textarea')
  terminal?.focus()
  look.mockClear() // The page itself may have got the focus, too.
  message?.focus()
  expect(look).toHaveBeenCalledOnce()
})
