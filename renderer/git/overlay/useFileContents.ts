import { useEffect, useEffectEvent, useRef } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import { callHost } from '../../runtime/bridge.ts'
import { fileSignature } from '../list/fileSignature.ts'
import type { ReviewTarget } from '../reviewTarget.ts'

/**
 * The way to both sides of a file, whole; nothing when they can't be read, since the hunks show without them. With
 * `readsAhead` they are asked for at once, side by side with the diff that they belong to.
 */
export function useFileContents({ projectLocation }: ReviewTarget, file: GitFileChange, readsAhead: boolean) {
  const signature = fileSignature(file)
  const ahead = useRef<{ signature: string; contents: ReturnType<typeof read> }>(undefined)
  function read() {
    const request = { projectLocation, filePath: file.path, staged: file.staged }
    return callHost('getGitFileContent', request).catch(() => undefined)
  }

  const readAhead = useEffectEvent(() => void (ahead.current = { signature, contents: read() }))
  useEffect(() => (readsAhead ? readAhead() : undefined), [readsAhead])

  return () => {
    const held = ahead.current
    ahead.current = undefined
    return held?.signature === signature ? held.contents : read()
  }
}
