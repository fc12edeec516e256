import { createAppStoreStorage } from '../persistence/createAppStoreStorage.ts'
import { createAppStore } from './createAppStore.ts'
import { windowEnv } from './windowEnv.ts'

/**
 * This window's store. The modules that make up the store never import it, because they get the state as an
 * argument.
 */
export const useAppStore = createAppStore(windowEnv, createAppStoreStorage())
