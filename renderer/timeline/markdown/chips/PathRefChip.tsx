import { use, useMemo, type ReactNode } from 'react'
import { type ProjectLocation, projectLocationPath } from '../../../contracts/records/projects/location.ts'
import type { FoundPath } from '../../../contracts/records/projects/projectFile.ts'
import { useFoundPath } from '../../../files/foundPaths.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { linesOfPath, matchProjectPathRef, type ProjectPathRef } from '../../projectPathRef.ts'
import { stripDriveLetterSlash } from '../../../frame/util/paths.ts'
import { toProjectRelativePath } from '../../chatPaths.ts'
import { mentionedFilesLocation, useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { FilePathChip } from '../FilePathChip.tsx'
import { FolderPathChip } from './FolderPathChip.tsx'
import { MessagePlaceContext, pathNamedBefore } from './pathNamedBefore.ts'

type Props = {
  reference: ProjectPathRef
  /** The path with its line numbers, as written in the text. */
  written?: string
  /**
   * Whether the text after the path also contains the line number. The chip then leaves it out, so that it
   * isn't read or copied twice.
   */
  isLineBehind?: boolean | undefined
  /** The link's text, if that isn't the path itself. */
  name?: string
  /**
   * Whether the path is a single word. If it is a folder, it stays plain text, because words such as `tools`
   * or `tests` usually mean the folder's content.
   */
  isBareName?: boolean
  /** The path as it was written. Shown as plain text if there is no such file. */
  children: ReactNode
}

/**
 * Shows a path as a chip if the project's host can find it. What looks like a path may be a package, a route,
 * or a product such as "Node.js".
 */
export function PathRefChip({ reference, written, isLineBehind, name, isBareName, children }: Props) {
  const context = useItemMarkdownContext() ?? {}
  const { projectLocation, projectRootNames, openProjectRelativePath } = context
  const location = mentionedFilesLocation(context)
  const path = location
    ? toProjectRelativePath(reference.path, location)
    : stripDriveLetterSlash(reference.path)
  // The host looks for a mere name in all folders of a project. The home folder is too large for that.
  const isInHomeFolder = !projectLocation && !/[/\\]/.test(path)
  const found = useMeantPath(openProjectRelativePath && location, isInHomeFolder ? `./${path}` : path)
  // Until the host has answered, don't show a name alone as a chip. It may not be a file, such as "Next.js".
  const isLikely =
    reference.kind === 'folder' ||
    ((!location || /[/\\]/.test(path)) && matchProjectPathRef(path, projectRootNames) !== undefined)
  if (!openProjectRelativePath || found === null || (!found && !isLikely)) return children
  if (isBareName && found?.type === 'directory') return children
  if (found ? found.type === 'directory' : reference.kind === 'folder') {
    return (
      <FolderPathChip
        path={found?.path || path}
        // The project's own folder has an empty relative path, so show the path as it was written.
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

/**
 * Returns the file that a path means. For a mere name such as `index.ts`, the host may find any of several
 * files. So this prefers a file with that name whose full path the conversation mentions.
 */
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
