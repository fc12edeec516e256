import { useEffect } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import type { FoundPath } from '../contracts/records/projects/projectFile.ts'
import { callHost } from '../runtime/bridge.ts'
import { projectLocationKey } from '../state/projects/projectLocationKey.ts'

const GATHER_MS = 30
const MAX_PATHS = 500
const MAX_ANSWERS = 20_000
/**
 * The minimum time between two searches for missing files. Agents change files all the time, and the host may
 * have to list a large repository for a single name.
 */
const LOOK_AGAIN_MS = 10_000

const answers = new Map<string, FoundPath | null>()
const waiting = new Map<string, { location: ProjectLocation; paths: Set<string> }>()

/**
 * The folders in which missing files were searched within the last `LOOK_AGAIN_MS`. True if files have
 * changed there since, so that another search must follow.
 */
const resting = new Map<string, boolean>()

const EVERYWHERE = ''

/**
 * Counters that make components render again. `answers` is incremented when the host has answered, and
 * `looks`, keyed by folder, when missing paths must be searched again.
 */
const revisions = create(() => ({ answers: 0, looks: {} as Record<string, number> }))

const folderKey = (location: ProjectLocation) =>
  projectLocationKey({ location }, { caseInsensitivePosix: false })

/**
 * Returns what a path in a conversation refers to. Null if it doesn't exist, undefined until the host has
 * answered.
 */
export function useFoundPath(
  location: ProjectLocation | undefined,
  path: string | undefined,
): FoundPath | null | undefined {
  const folder = location && path !== undefined ? folderKey(location) : undefined
  const key = `${folder}\0${path}`
  const looks = revisions((state) => `${state.looks[EVERYWHERE]} ${state.looks[folder ?? EVERYWHERE]}`)
  const found = revisions(() => answers.get(key))
  useEffect(() => {
    if (folder === undefined || answers.get(key)) return
    if (waiting.size === 0) setTimeout(askHosts, GATHER_MS)
    const group = waiting.get(folder) ?? { location: location!, paths: new Set() }
    waiting.set(folder, group)
    group.paths.add(path!)
  }, [folder, key, location, path, looks])
  return folder === undefined ? undefined : found
}

/**
 * Call this when files have changed in a folder, or without `location` if they may have changed in any
 * folder. Paths that were missing may exist now.
 */
export function lookForMissingPaths(location?: ProjectLocation): void {
  const folder = location ? folderKey(location) : EVERYWHERE
  if (resting.has(folder)) resting.set(folder, true)
  else lookAgain(folder)
}

function lookAgain(folder: string): void {
  resting.set(folder, false)
  setTimeout(() => {
    const hasChanged = resting.get(folder)
    resting.delete(folder)
    if (hasChanged) lookAgain(folder)
  }, LOOK_AGAIN_MS)
  revisions.setState(({ looks }) => ({ looks: { ...looks, [folder]: (looks[folder] ?? 0) + 1 } }))
}

function askHosts(): void {
  const groups = [...waiting]
  waiting.clear()
  for (const [folder, { location, paths }] of groups) {
    const all = [...paths]
    for (let start = 0; start < all.length; start += MAX_PATHS) {
      ask(folder, location, all.slice(start, start + MAX_PATHS)).catch(ignoreFailure)
    }
  }
}

async function ask(folder: string, projectLocation: ProjectLocation, paths: string[]): Promise<void> {
  const { found } = await callHost('findProjectPaths', { projectLocation, paths })
  if (answers.size > MAX_ANSWERS) answers.clear()
  for (const [index, path] of paths.entries()) answers.set(`${folder}\0${path}`, found[index] ?? null)
  revisions.setState((state) => ({ answers: state.answers + 1 }))
}
