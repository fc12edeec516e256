import { createAppStoreStorage } from '../persistence/createAppStoreStorage.ts'
import { createAppStore } from './createAppStore.ts'
import { windowEnv } from './windowEnv.ts'

/** This window's store. Its own parts never import it: they get the state as an argument. */
export const useAppStore = createAppStore(windowEnv, createAppStoreStorage())
