import { createSharedAnswers } from '../../frame/util/sharedAnswers.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost, isWindowsPlatform } from '../../runtime/bridge.ts'

const shared = createSharedAnswers<readonly string[]>({ freshMs: 60_000 })
const NONE: readonly string[] = []

/** All distributions of this computer. Without the list, those of projects and agents are still offered. */
export function useListedWslDistros(isAsked = true): readonly string[] {
  const subject = isAsked && isWindowsPlatform() && 'distros'
  return useLoaded(subject, () => callHost('listWslDistros'), { shared }).value ?? NONE
}
