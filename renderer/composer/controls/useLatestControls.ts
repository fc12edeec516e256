import { type RefObject, useEffect, useRef } from 'react'
import type { ComposerControl } from '../types.ts'

/** For what is pressed later than it was offered. */
export function useLatestControls(
  controls: readonly ComposerControl[],
): RefObject<readonly ComposerControl[]> {
  const latest = useRef(controls)
  useEffect(() => {
    latest.current = controls
  })
  return latest
}
