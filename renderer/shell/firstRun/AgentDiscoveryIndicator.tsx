import { notBuiltView } from '../../contracts/notBuilt.ts'

export const AgentDiscoveryIndicator = notBuiltView('agent discovery')
