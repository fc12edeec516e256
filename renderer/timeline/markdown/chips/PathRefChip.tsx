import type { ProjectPathRef } from '../../../files/projectPathRef.ts'
import { stripDriveLetterSlash } from '../../../frame/util/paths.ts'
import { toProjectRelativePath } from '../../../thread-pane/pane/chatPaths.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { FilePathChip } from '../FilePathChip.tsx'
import { FolderPathChip } from './FolderPathChip.tsx'

/** `name` stands in for a file's own name. */
export function PathRefChip({ reference, name }: { reference: ProjectPathRef; name?: string }) {
  const context = useItemMarkdownContext() ?? {}
  const path = context.projectLocation
    ? toProjectRelativePath(reference.path, context.projectLocation)
    : stripDriveLetterSlash(reference.path)
  return reference.kind === 'file' ? (
    <FilePathChip
      path={path}
      name={name}
      line={reference.line}
      endLine={reference.endLine}
      onOpen={context.openProjectRelativePath}
    />
  ) : (
    <FolderPathChip
      path={path}
      onRevealInTree={context.revealProjectFolderInTree}
      onShowInExplorer={context.showProjectEntryInExplorer}
    />
  )
}
