import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const BrowserDockSlot = notBuiltScreen<{ extracted: boolean }>('browser')
