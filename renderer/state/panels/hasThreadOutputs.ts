import { hasThreadMedia } from '../../timeline/media/collection/threadMedia.ts'
import type { AppState } from '../app/types.ts'
import { selectThreadFileOutputs } from '../docks/threadFileOutputs.ts'

/** Whether a conversation has images, videos or files to show. */
export const hasThreadOutputs = (state: AppState, threadId: string): boolean =>
  selectThreadFileOutputs(state, threadId).all.length > 0 || hasThreadMedia(state, threadId)
