import { ExperimentCommandSchema } from '../../renderer/contracts/records/automation/experimentCommand.ts'
import { HostError } from '../http/hostError.ts'
import { get, post, type Route } from '../http/route.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import { applyExperimentCommand } from './applyExperimentCommand.ts'
import { readExperiments } from './experimentStore.ts'

export function createExperimentRoutes({ host, feed }: ThreadParts): Route[] {
  return [
    get('/api/experiments', 'session:read', () => readExperiments(host.store)),
    post('/api/experiments/:id/command', 'session:operate', '16 MB', ExperimentCommandSchema, (call) => {
      const { body, params, commit } = call
      if (body.experimentId !== params.id)
        throw new HostError(400, 'invalid_request', 'The command is for another experiment.')
      // Store pending events of agents first. Otherwise, a failing command would roll them back together with
      // its own changes.
      feed.flush()
      const answer = commit(() => ({ revision: applyExperimentCommand(host, body) }))
      // This event also makes windows reload the experiments.
      host.events.publish({ type: 'remote-projects-changed' })
      host.events.publish({ type: 'remote-threads-changed' })
      return answer
    }),
  ]
}
