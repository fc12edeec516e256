import { notBuiltScreen } from '../../frame/notBuiltScreen.tsx'

export const PairingScreen = notBuiltScreen('pairing screen')
