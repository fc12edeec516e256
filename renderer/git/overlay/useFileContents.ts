import { useEffect, useEffectEvent, useRef } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import { callHost } from '../../runtime/bridge.ts'
import { takingTurns } from '../../runtime/values/takingTurns.ts'
import { fileSignature } from '../list/fileSignature.ts'
import type { ReviewTarget } from '../reviewTarget.ts'

/**
 * Reads at most six files at a time. A long scroll passes hundreds of files, and the host would be busy with
 * them alone.
 */
const inTurn = takingTurns(6)

/**
 * Returns a function that reads the old and the new version of a file. It resolves to undefined on failure,
 * because the diff can be shown without them. With `readsAhead`, the read starts at once, while the file's
 * diff is still loading. Queued reads are dropped when the file is no longer shown.
 */
export function useFileContents(
  { projectLocation }: ReviewTarget,
  file: GitFileChange,
  { isShown, readsAhead }: { isShown: boolean; readsAhead: boolean },
) {
  const signature = fileSignature(file)
  const passed = useRef<AbortSignal>(undefined)
  const ahead = useRef<{ signature: string; contents: ReturnType<typeof read> }>(undefined)
  function read() {
    const request = { projectLocation, filePath: file.path, staged: file.staged }
    return inTurn(() => callHost('getGitFileContent', request), passed.current).catch(() => undefined)
  }

  // This effect must come before the ones that read files, because they use its abort signal.
  useEffect(() => {
    if (!isShown) return undefined
    const passing = new AbortController()
    passed.current = passing.signal
    return () => {
      passing.abort()
      ahead.current = undefined
    }
  }, [isShown])

  const readAhead = useEffectEvent(() => void (ahead.current = { signature, contents: read() }))
  useEffect(() => (readsAhead ? readAhead() : undefined), [readsAhead])

  return () => {
    const held = ahead.current
    ahead.current = undefined
    return held?.signature === signature ? held.contents : read()
  }
}
