/*
 * Binds the shared placeholder screen to the `experiments` key, typed for `experimentId`.
 */
import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const ExperimentView = notBuiltScreen<{ experimentId: string }>('experiments')
