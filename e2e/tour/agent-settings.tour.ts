/*
 * Defines tour stops for the agent settings, all backed by an agent registry that is started in
 * `prepare`. The steps in `reach` rely on what that registry offers.
 */
import type { TourStops } from '../harness/walkStop.ts'
import { agentCard, openAgentPage, openAgentRegistry, openAgentsOverview } from '../steps/agentSettings.ts'
import { startAgentRegistry } from '../world/agentRegistry.ts'
import { installStandInAgent } from '../world/standInAgent.ts'

export const stops: TourStops = {
  overview: {
    async prepare(place) {
      await startAgentRegistry(place)
      // Installed so that the overview has an agent to update: `reach` waits for a count of
      // exactly one.
      installStandInAgent(place, 'qwen', { models: { coder: 'Coder' }, version: '0.9.0' })
    },
    async reach(app) {
      await openAgentsOverview(app)
      await app.page.getByRole('button', { name: 'Update all (1)' }).waitFor()
    },
  },
  registry: {
    prepare: startAgentRegistry,
    async reach(app) {
      await openAgentRegistry(app)
      await agentCard(app, 'Scout').waitFor()
    },
  },
  'signed-out': {
    prepare: startAgentRegistry,
    // Installs the agent from the registry without giving it a key.
    seed: ({ client }) => client.call('installAcpRegistryAgent', { agentId: 'scout' }),
    async reach(app) {
      await openAgentPage(app, 'Scout')
      await app.page.getByRole('textbox', { name: 'Key' }).waitFor()
    },
  },
}
