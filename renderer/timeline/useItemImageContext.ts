import { useMemo } from 'react'
import { projectLocationPath, type ProjectLocation } from '../contracts/records/projects/location.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { ItemImageContext } from './ItemMarkdownContext.ts'

export function useItemImageContext(
  _thread: Thread | undefined,
  location: ProjectLocation | undefined,
): ItemImageContext {
  return useMemo(() => ({ markdownImageRoot: location && projectLocationPath(location) }), [location])
}
