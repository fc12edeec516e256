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

const answers = new Map<string, FoundPath | null>()
const waiting = new Map<string, { location: ProjectLocation; paths: Set<string> }>()

/** `answers` has changed; `files` counts how often the folders did, since what was missing may be there now. */
const revisions = create(() => ({ answers: 0, files: 0 }))

const folderKey = (location: ProjectLocation) =>
  projectLocationKey({ location }, { caseInsensitivePosix: false })

/** What a path in a conversation is. Null for what isn't there, undefined until the host has said so. */
export function useFoundPath(
  location: ProjectLocation | undefined,
  path: string | undefined,
): FoundPath | null | undefined {
  const folder = location && path !== undefined ? folderKey(location) : undefined
  const key = `${folder}\0${path}`
  const files = revisions((state) => state.files)
  const found = revisions(() => answers.get(key))
  useEffect(() => {
    if (folder === undefined || answers.get(key)) return
    if (waiting.size === 0) setTimeout(askHosts, GATHER_MS)
    const group = waiting.get(folder) ?? { location: location!, paths: new Set() }
    waiting.set(folder, group)
    group.paths.add(path!)
  }, [folder, key, location, path, files])
  return folder === undefined ? undefined : found
}

/** Looks again for what was missing. */
export function lookForMissingPaths(): void {
  revisions.setState(({ files }) => ({ files: files + 1 }))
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
