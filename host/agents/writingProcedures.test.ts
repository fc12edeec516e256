import { expect, it } from 'vitest'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import { testRepository } from '../git/testRepository.ts'
import type { HostContext } from '../hostContext.ts'
import type { AgentRegistry } from './agentRegistry.ts'
import { createWritingProcedures } from './writingProcedures.ts'

it('cancelling a commit message ends the agent that writes it', async () => {
  const { location: projectLocation, path, read, write } = testRepository({ a: '1' })
  write({ a: '2' })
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
  const call = async (name: string, payload: object) =>
    procedures
      .find((row) => row.name === name)!
      .handle(
        { projectLocation, requestId: 'r', ...payload },
        {
          session: { id: 'desktop', scopes: SCOPES, expiresAt: Infinity },
          signal: new AbortController().signal,
        },
      )
  const written = call('generateCommitMessage', { agentKind: 'slow', selection: { model: 'm' } })
  const refused = expect(written).rejects.toThrow()
  await expect.poll(() => Number(read('pid'))).toBeGreaterThan(0)
  await call('cancelCommitMessage', {})
  await refused
  expect(() => process.kill(Number(read('pid')), 0)).toThrow('ESRCH')
})
