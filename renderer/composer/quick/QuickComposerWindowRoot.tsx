import { notBuiltView } from '../../contracts/notBuilt.ts'

export const App = notBuiltView('quick composer')
