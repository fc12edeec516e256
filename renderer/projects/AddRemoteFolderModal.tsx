import { notBuiltView } from '../contracts/notBuilt.ts'

export const AddRemoteFolderModal = notBuiltView('dialog for a folder of another machine')
