import { notBuiltView } from '../contracts/notBuilt.ts'

/** Loaded before the first render: each agent's module registers what it adds to the interface. */
export const ProviderModules = notBuiltView('what agents add to the interface')
