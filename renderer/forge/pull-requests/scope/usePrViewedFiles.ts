import { useEffect, useMemo, useRef, useState } from 'react'
import type { ProcedurePayload, ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { callHost } from '../../../runtime/bridge.ts'
import {
  absorbFingerprints,
  compareFingerprints,
  type FileFingerprint,
  forgeViewedState,
  markOf,
  type PrViewedState,
  readDeviceMarks,
  type ViewedMarks,
  withDeviceMarks,
  writeDeviceMarks,
} from './viewedState.ts'

export type PrViewedFiles = {
  storage: 'forge' | 'host' | 'device'
  loading: boolean
  refresh: () => void
  /**
   * Returns whether the user has viewed the file. Reads the fingerprint only if the file was marked as
   * viewed, because computing it is expensive.
   */
  state: (path: string, change: { readonly fingerprint: string }) => PrViewedState
  mark: (path: string, fingerprint: string) => void
  clear: (path: string) => void
  /**
   * Call this once the diff is loaded. Files that were marked as viewed before that have inexact
   * fingerprints, and this replaces them. Only set if the marks are stored on this device.
   */
  absorb?: (current: readonly FileFingerprint[]) => void
}

const viewedStateOf = (marked: string | undefined, change: { readonly fingerprint: string }) =>
  marked ? compareFingerprints(marked, change.fingerprint) : 'unread'

type ForgeParameters = ProcedurePayload<'forgeGetPrViewedFiles'>

/**
 * Which files of a pull request the user has viewed. Stored by the forge or the host if possible, otherwise
 * on this device.
 */
export function usePrViewedFiles(scopeKey: string, forge: ForgeParameters | undefined): PrViewedFiles {
  const onDevice = useDeviceMarks(scopeKey)
  const onHost = useHostMarks(scopeKey, forge)
  return forge ? onHost : onDevice
}

function useDeviceMarks(scopeKey: string): PrViewedFiles {
  const [all, setAll] = useState(readDeviceMarks)
  const marks = all.get(scopeKey) ?? {}
  function write(next: ViewedMarks): void {
    if (next === marks) return
    const changed = withDeviceMarks(all, scopeKey, next)
    writeDeviceMarks(changed)
    setAll(changed)
  }
  return {
    storage: 'device',
    loading: false,
    refresh: () => undefined,
    state: (path, change) => viewedStateOf(markOf(marks, path), change),
    mark: (path, fingerprint) => write({ ...marks, [path]: fingerprint }),
    clear(path) {
      const { [path]: _, ...others } = marks
      write(others)
    },
    absorb: (current) => write(absorbFingerprints(marks, current)),
  }
}

type Answer = ProcedureResult<'forgeGetPrViewedFiles'>

/**
 * Returns which files the user has viewed, as stored by the forge or the host. Until the host has answered,
 * no file counts as viewed.
 */
function useHostMarks(scopeKey: string, forge: ForgeParameters | undefined): PrViewedFiles {
  const [held, setHeld] = useState<{ scopeKey: string; answer?: Answer; loading: boolean }>()
  const current = held?.scopeKey === scopeKey ? held : undefined
  /**
   * The requests to the host. Writes are sent one after another, and only the answer to the last request is
   * shown.
   */
  const requests = useRef({ scopeKey, last: 0, writes: Promise.resolve<unknown>(undefined) })
  useEffect(() => {
    const { last } = requests.current
    requests.current = { scopeKey, last: last + 1, writes: Promise.resolve() }
  }, [scopeKey])

  function request(call: (parameters: ForgeParameters) => Promise<Answer>, isWrite: boolean): void {
    if (!forge) return
    const line = requests.current
    const number = ++line.last
    const isCurrent = () => requests.current === line && line.last === number
    const hold = (fields: { answer?: Answer; loading: boolean }) =>
      setHeld((last) => ({ ...(last?.scopeKey === scopeKey && last), ...fields, scopeKey }))
    hold({ loading: true })
    const answered = line.writes.then(() => (isWrite || isCurrent() ? call(forge) : undefined))
    if (isWrite) line.writes = answered.catch(() => undefined)
    answered.then(
      (answer) => isCurrent() && hold({ loading: false, ...(answer && { answer }) }),
      (error: unknown) => {
        if (!isCurrent()) return
        showFailure(error)
        hold({ loading: false })
      },
    )
  }
  const refresh = () => request((parameters) => callHost('forgeGetPrViewedFiles', parameters), false)
  const set = (path: string, fingerprint: string | null) =>
    current?.answer &&
    request((parameters) => callHost('forgeSetPrFileViewed', { ...parameters, path, fingerprint }), true)

  const refreshNow = useRef(refresh)
  useEffect(() => {
    refreshNow.current = refresh
  })
  useEffect(() => {
    const refreshOnFocus = () => refreshNow.current()
    window.addEventListener('focus', refreshOnFocus)
    return () => window.removeEventListener('focus', refreshOnFocus)
  }, [])

  const { storage = 'host', files } = current?.answer ?? {}
  const marks = useMemo(() => new Map(files?.map(({ path, fingerprint }) => [path, fingerprint])), [files])
  return {
    storage,
    loading: !current?.answer || current.loading,
    refresh,
    state(path, change) {
      const marked = marks.get(path)
      return storage === 'forge' ? forgeViewedState(marked) : viewedStateOf(marked, change)
    },
    mark: (path, fingerprint) => set(path, fingerprint),
    clear: (path) => set(path, null),
  }
}
