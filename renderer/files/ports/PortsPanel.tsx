import { notBuiltScreen } from '../../frame/notBuiltScreen.tsx'

export const PortsPanel = notBuiltScreen('ports')
