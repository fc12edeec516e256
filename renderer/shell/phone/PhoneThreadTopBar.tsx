import { notBuiltView } from '../../contracts/notBuilt.ts'

export const PhoneThreadTopBar = notBuiltView<{ threadId: string }>('top bar')
