import { createSharedAnswers } from '../../frame/util/sharedAnswers.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost, isWindowsPlatform } from '../../runtime/bridge.ts'

const shared = createSharedAnswers<readonly string[]>({ freshMs: 60_000 })
const NONE: readonly string[] = []

/**
 * Returns all WSL distributions of this computer. The list is empty if the request fails, so callers should
 * also show those that contain projects or agents.
 */
export function useListedWslDistros(isAsked = true): readonly string[] {
  const subject = isAsked && isWindowsPlatform() && 'distros'
  return useLoaded(subject, () => callHost('listWslDistros'), { shared }).value ?? NONE
}
