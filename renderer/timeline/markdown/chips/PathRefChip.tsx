import { use, useMemo, type ReactNode } from 'react'
import { type ProjectLocation, projectLocationPath } from '../../../contracts/records/projects/location.ts'
import type { FoundPath } from '../../../contracts/records/projects/projectFile.ts'
import { useFoundPath } from '../../../files/foundPaths.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { linesOfPath, matchProjectPathRef, type ProjectPathRef } from '../../projectPathRef.ts'
import { stripDriveLetterSlash } from '../../../frame/util/paths.ts'
import { toProjectRelativePath } from '../../chatPaths.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { FilePathChip } from '../FilePathChip.tsx'
import { FolderPathChip } from './FolderPathChip.tsx'
import { MessagePlaceContext, pathNamedBefore } from './pathNamedBefore.ts'

type Props = {
  reference: ProjectPathRef
  /** The path with its lines, as it stands in the text. */
  written?: string
  /** The text goes on with the line, which would else be read, and copied, twice. */
  isLineBehind?: boolean | undefined
  /** The words of a link, where they are not the path itself. */
  name?: string
  /** Written as no path but as a name alone, like the word for what a folder holds: `tools`, `tests`. */
  isBareName?: boolean
  /** What was written, and stays where there is no such file. */
  children: ReactNode
}

/** What looks like a path may be a package, a route, or a product like "Node.js": the project's host tells. */
export function PathRefChip({ reference, written, isLineBehind, name, isBareName, children }: Props) {
  const context = useItemMarkdownContext() ?? {}
  const { projectLocation, projectRootNames, openProjectRelativePath } = context
  const path = projectLocation
    ? toProjectRelativePath(reference.path, projectLocation)
    : stripDriveLetterSlash(reference.path)
  const found = useMeantPath(openProjectRelativePath && projectLocation, path)
  // A name alone, such as "Next.js", waits for the answer.
  const isLikely =
    reference.kind === 'folder' ||
    ((!projectLocation || /[/\\]/.test(path)) && matchProjectPathRef(path, projectRootNames) !== undefined)
  if (!openProjectRelativePath || found === null || (!found && !isLikely)) return children
  if (isBareName && found?.type === 'directory') return children
  if (found ? found.type === 'directory' : reference.kind === 'folder') {
    return (
      <FolderPathChip
        path={found?.path || path}
        // The project's own folder has no path within it.
        name={name ?? (path === '' ? reference.path : undefined)}
        onRevealInTree={context.revealProjectFolderInTree}
        onShowInExplorer={context.showProjectEntryInExplorer}
      />
    )
  }
  const { line, endLine } = reference.kind === 'file' ? reference : {}
  const lines = (written && linesOfPath(written)) ?? [line, endLine ?? []].flat().join('-')
  return (
    <FilePathChip
      path={found?.path ?? path}
      name={name ?? path}
      line={line}
      lines={isLineBehind ? '' : lines}
      onOpen={openProjectRelativePath}
    />
  )
}

/** Many folders have an `index.ts`. By its name alone the host finds one of them, and the conversation says which is meant. */
function useMeantPath(location: ProjectLocation | undefined, path: string): FoundPath | null | undefined {
  const found = useFoundPath(location, path)
  const place = use(MessagePlaceContext)
  const isGuess = place !== undefined && !/[/\\]/.test(path) && Boolean(found) && found?.path !== path
  const folder = location && projectLocationPath(location)
  const named = useMemo(
    () => (isGuess ? pathNamedBefore(useAppStore.getState(), place, path, folder) : undefined),
    [isGuess, place, path, folder],
  )
  const meant = useFoundPath(location, named && location && toProjectRelativePath(named, location))
  return meant ?? found
}
