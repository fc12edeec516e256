/*
 * Starts a real shell process as the agent, cancels the request while it runs, and checks that the
 * call fails and the process is gone. Both calls share the request id `r`, by which
 * `cancelWriting` finds the work to abort.
 */
import { expect, it } from 'vitest'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import { testRepository } from '../git/testRepository.ts'
import type { HostContext } from '../hostContext.ts'
import type { AgentRegistry } from './agentRegistry.ts'
import { createWritingProcedures } from './writingProcedures.ts'

it.each(['generateCommitMessage', 'generatePrSummary'])('cancelling %s ends the agent', async (name) => {
  const { location: projectLocation, path, read, write } = testRepository({ a: '1' })
  write({ a: '2' })
  // `sh -c` takes the next argument as `$0`, here the pid file. `exec` lets `sleep` keep the
  // shell's pid, so the file names the process to end.
  const args = ['-c', 'echo $$ > "$0"; exec sleep 60', `${path}/pid`]
  const agents = { require: () => ({ kind: 'slow', label: 'Slow', command: 'sh', args, withoutTools: {} }) }
  const host = {
    settings: { read: () => ({ hostResourceAdmission: { maxActiveGenerationHelpers: 0 } }) },
    dataDir: '/',
    catalog: { projects: () => [] },
  }
  const procedures = createWritingProcedures(
    host as unknown as HostContext,
    agents as unknown as AgentRegistry,
  )
  const call = async (procedure: string, payload: object) =>
    procedures
      .find((row) => row.name === procedure)!
      .handle(
        { projectLocation, requestId: 'r', ...payload },
        {
          session: { id: 'desktop', scopes: SCOPES, expiresAt: Infinity },
          signal: new AbortController().signal,
        },
      )
  const branches = { branch: 'main', baseBranch: 'main' }
  const written = call(name, { agentKind: 'slow', selection: { model: 'm' }, ...branches })
  // Attached before the cancellation, so that the rejection is never unhandled.
  const refused = expect(written).rejects.toThrow()
  await expect.poll(() => Number(read('pid'))).toBeGreaterThan(0)
  await call('cancelWriting', {})
  await refused
  // Signal 0 only asks whether the process exists.
  expect(() => process.kill(Number(read('pid')), 0)).toThrow('ESRCH')
})
