/*
 * Reads an HTML file from the project and hands its text to `HtmlVisual`. The file is only read if
 * a sandbox endpoint and a project location are known, the visual isn't limited, and the path
 * passes `projectHtmlFilePath`. In all other cases, and if the file isn't ready or is too large,
 * the chip is shown instead.
 */
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { pathBasename } from '../../frame/util/paths.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import { fileUrlToPath } from '../../state/conversation/projection/fileUrlToPath.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { FilePathChip } from '../markdown/FilePathChip.tsx'
import { chatMediaRequest } from '../media/chatMediaRequest.ts'
import { HtmlVisual } from './HtmlVisual.tsx'
import { fitsHtmlVisualSource } from './sandbox/htmlVisualDocument.ts'
import { useSandboxEndpoint } from './sandbox/useSandboxEndpoint.ts'
import { VisualStatus } from './VisualCard.tsx'

/**
 * Runs an HTML page that the agent has written into the project. If it can't be run, shows a chip that opens
 * the file.
 */
export function HtmlFileVisual({
  path: written,
  title,
  limited,
}: {
  path: string
  title: string
  limited: boolean
}) {
  const { mediaLocation, openProjectRelativePath } = useItemMarkdownContext() ?? {}
  const path = fileUrlToPath(written) ?? written
  const name = title || pathBasename(path)
  // The hook comes first in the condition, so it is called on every render, even if `limited` is
  // true.
  const projectLocation = useSandboxEndpoint() && !limited ? mediaLocation : undefined
  const relative = projectLocation && projectHtmlFilePath(path, projectLocation)
  // `relative` is only defined if `projectLocation` is, too. The key is false otherwise, and the
  // `!` in the loader rely on that.
  const { isLoading, value: file } = useLoaded(relative !== undefined && [projectLocation, relative], () =>
    callHost('readProjectFile', { projectLocation: projectLocation!, path: relative! }),
  )

  if (isLoading) return <VisualStatus>{t('Loading preview…')}</VisualStatus>
  // The size is checked here as well, so that a large file ends up as a chip and not as a card
  // with its whole source.
  if (file?.status === 'ready' && file.content !== undefined && fitsHtmlVisualSource(file.content)) {
    return (
      <HtmlVisual
        source={file.content}
        title={name}
        version={1}
        complete
        isStreaming={false}
        limited={false}
      />
    )
  }
  return (
    <div>
      <FilePathChip path={path} name={name} onOpen={openProjectRelativePath} />
    </div>
  )
}

function projectHtmlFilePath(path: string, location: ProjectLocation): string | undefined {
  // Only a whole `..` segment is refused: `docs/../a.html` is, but `docs/a..b.html` isn't. The
  // ending may be `.htm` or `.html` in any case.
  if (!/\.html?$/i.test(path) || path.split(/[/\\]/).includes('..')) return undefined
  const request = chatMediaRequest(location, path)
  return request.access === 'project' ? request.path : undefined
}
