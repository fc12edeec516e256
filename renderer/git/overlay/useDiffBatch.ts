import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { GitFileChange, GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isTooLarge } from '../diff/diffLimits.ts'
import { type DiffBatch, gitStatusSignature } from './diffEntries.ts'

/**
 * The maximum number of new files whose diffs are requested, because the host limits this request for
 * read-only clients. Further files are listed without a diff.
 */
const MOST_NEW_FILES = 10_000

type Read = { signature?: string; batch?: DiffBatch; error?: unknown }

/**
 * Reads all diffs, and again whenever one may have changed. Only one read runs at a time. Its result is shown
 * even if it is already outdated, because otherwise nothing would be shown while an agent writes without a
 * pause. The diff of the `first` file is also read separately, because it arrives long before hundreds of
 * others.
 */
export function useDiffBatch(
  projectLocation: ProjectLocation,
  status: GitStatusEntry,
  refreshKey: number,
  first: GitFileChange | undefined,
) {
  const signature = useMemo(() => `${refreshKey}\n${gitStatusSignature(status)}`, [status, refreshKey])
  const [read, setRead] = useState<Read>({})
  const isDue = read.signature !== signature

  const readNow = useEffectEvent((): Promise<Read> => {
    const untrackedPaths = status.unstaged.flatMap((file) => (file.status === '?' ? file.path : []))
    const request = { projectLocation, untrackedPaths: untrackedPaths.slice(0, MOST_NEW_FILES) }
    return callHost('getGitDiffBatch', request).then(
      ({ staged, unstaged }) => {
        const others = Object.fromEntries(untrackedPaths.slice(MOST_NEW_FILES).map((path) => [path, '']))
        return { signature, batch: { staged, unstaged: { ...others, ...unstaged } } }
      },
      (error: unknown) => ({ signature, batch: read.batch, error }),
    )
  })

  const [ahead, setAhead] = useState<DiffBatch>()
  const readFirst = useEffectEvent(async (): Promise<DiffBatch | undefined> => {
    if (!first || isTooLarge(first)) return undefined
    const { path: filePath, staged } = first
    const { diff } = await callHost('getGitDiff', { projectLocation, filePath, staged })
    return { staged: {}, unstaged: {}, [staged ? 'staged' : 'unstaged']: { [filePath]: diff } }
  })
  useEffect(() => {
    // A failure is ignored here, because the request for the diffs of all files then reports it.
    void readFirst().then(setAhead, () => undefined)
  }, [])

  useEffect(() => {
    if (!isDue) return undefined
    let isWanted = true
    void readNow().then((next) => isWanted && setRead(next))
    return () => void (isWanted = false)
  }, [isDue, read])

  return { batch: read.batch ?? ahead, error: read.error, isDue }
}
