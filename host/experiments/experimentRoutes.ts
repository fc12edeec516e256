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
      // What agents reported before must not be undone with a command that fails.
      feed.flush()
      const answer = commit(() => ({ revision: applyExperimentCommand(host, body) }))
      // Windows read the experiments again with the projects.
      host.events.publish({ type: 'remote-projects-changed' })
      host.events.publish({ type: 'remote-threads-changed' })
      return answer
    }),
  ]
}
