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

/** Reads a place in a file as compilers and stack traces write it, such as "src/cart.ts:12:3". */
export function readFilePlace(query: string): { path: string; line?: number } {
  // Removes quotes and brackets that were copied along with the path.
  const place = query.trim().replace(/^[`'"(]*(?:\.\/)?|[`'"),]*$/g, '')
  const [, path, line] = /^(.*?[^:\s]):(\d+)(?::\d+)?$/.exec(place) ?? []
  return path ? { path, line: Number(line) } : { path: place }
}

/**
 * Whether the query looks like a copied path, especially one with a line number. If so, Enter waits until the
 * files are loaded.
 */
export const readsAsFile = (query: string): boolean =>
  readFilePlace(query).line !== undefined || /^\S*[/\\]\S*\.\w+$/.test(query.trim())

/**
 * Searches the files of a folder. A host that is still listing the folder returns what it has, and is asked
 * again for the rest.
 */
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
