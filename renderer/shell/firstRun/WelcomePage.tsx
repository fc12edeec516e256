import { notBuiltView } from '../../contracts/notBuilt.ts'

export const WelcomePage = notBuiltView('welcome page')
