import { notBuiltView } from '../../contracts/notBuilt.ts'

export const HomeView = notBuiltView('home')
