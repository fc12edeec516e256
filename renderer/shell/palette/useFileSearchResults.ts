import { useEffect, useEffectEvent, useState } from 'react'
import { useSearchConfig } from '../../files/useSearchConfig.ts'
import { callHost } from '../../runtime/bridge.ts'
import { makeFilesRootContext } from '../../state/files/filesRoot.ts'
import { CATEGORY_RESULT_LIMIT, type PaletteResultOf } from './paletteResults.ts'
import { toProjectRelativePath } from '../../timeline/chatPaths.ts'
import type { PaletteFileScope } from './usePaletteFileScope.ts'

const TYPING_PAUSE_MS = 120

type Entries = readonly PaletteResultOf<'file'>['entry'][]
type Found = { key: string; entries: Entries; failed: boolean; provisional: boolean }

const NO_ENTRIES: Entries = []

/** Of a place in a file, as compilers and stack traces name it. */
export function readFilePlace(query: string): { path: string; line?: number } {
  // Copied along with its quotes, or from beside them.
  const place = query.trim().replace(/^[`'"(]*(?:\.\/)?|[`'"),]*$/g, '')
  const [, path, line] = /^(.*?[^:\s]):(\d+)(?::\d+)?$/.exec(place) ?? []
  return path ? { path, line: Number(line) } : { path: place }
}

/** A path that was copied, above all with its line. Until the files are there, nothing else is what the user means. */
export const readsAsFile = (query: string): boolean =>
  readFilePlace(query).line !== undefined || /^\S*[/\\]\S*\.\w+$/.test(query.trim())

/** A host that is still listing the folder answers with what it has, and is asked again for the rest. */
export function useFileSearchResults(
  { project, worktreePath }: PaletteFileScope,
  query: string,
  enabled: boolean,
) {
  const [attempt, setAttempt] = useState(0)
  const [found, setFound] = useState<Found>()
  const searchConfig = useSearchConfig(project?.remoteServerId, project?.id)
  const projectLocation = project && makeFilesRootContext(project, worktreePath).projectLocation
  const request =
    enabled && projectLocation && query.trim()
      ? {
          projectLocation,
          query: toProjectRelativePath(readFilePlace(query).path, projectLocation),
          limit: CATEGORY_RESULT_LIMIT,
          entryType: 'file' as const,
          searchConfig,
        }
      : null
  const key = request && JSON.stringify([project?.id, request, attempt])

  const search = useEffectEvent(async (signal: AbortSignal) => {
    if (!request || !key) return
    let entries = NO_ENTRIES
    try {
      for (const isFirst of [true, false]) {
        const answer = await callHost('searchProjectTree', {
          ...request,
          ...(isFirst && { provisional: true }),
        })
        if (signal.aborted) return
        const provisional = isFirst && answer.provisional === true
        entries = answer.entries.filter(({ type }) => type === 'file')
        setFound({ key, entries, failed: false, provisional })
        if (!provisional) return
      }
    } catch {
      if (!signal.aborted) setFound({ key, entries, failed: true, provisional: false })
    }
  })
  useEffect(() => {
    if (!key) return
    const run = new AbortController()
    const timer = setTimeout(() => void search(run.signal), TYPING_PAUSE_MS)
    return () => {
      clearTimeout(timer)
      run.abort()
    }
  }, [key])

  const current = found?.key === key ? found : undefined
  return {
    entries: current?.entries ?? NO_ENTRIES,
    loading: key !== null && (current?.provisional ?? true),
    failed: current?.failed ?? false,
    retry: () => setAttempt(attempt + 1),
  }
}
