import { useEffect, useEffectEvent, useRef } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import { callHost } from '../../runtime/bridge.ts'
import { takingTurns } from '../../runtime/values/takingTurns.ts'
import { fileSignature } from '../list/fileSignature.ts'
import type { ReviewTarget } from '../reviewTarget.ts'

/** Who scrolls far passes hundreds of files. Asked for all of them, the host would answer nothing else for that long. */
const inTurn = takingTurns(6)

/**
 * The way to both sides of a file, whole; nothing when they can't be read, since the hunks show without them. With
 * `readsAhead` they are asked for at once, side by side with the diff that they belong to. A read that has not begun is
 * dropped when the file is no longer shown.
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

  // Before the effects that read.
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
