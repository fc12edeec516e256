import { notBuiltView } from '../../contracts/notBuilt.ts'

export const ThreadForkDialog = notBuiltView<{ sourceThreadId: string; throughItemId: string | undefined }>(
  'fork dialog',
)
