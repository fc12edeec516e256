import { notBuiltView } from '../../contracts/notBuilt.ts'

export const FilePathChip = notBuiltView<{
  path: string
  onOpen?: (path: string, line?: number) => Promise<void> | void
}>('file chip')
