/*
 * Shows Markdown files as a rendered preview and offers PDF files behind a button. The Markdown
 * view hands its text to a component that arrives by dynamic import, so a loader can stand in
 * until then. Around it, a context carries the file's path, its location and the function for
 * following links, which leads back into the file editor store.
 */
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { FileText } from 'lucide-react'
import { Suspense, useMemo } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { isMarkdownPath } from '../../frame/util/paths.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { DocumentPlaceContext } from '../../timeline/markdown/documentPlace.ts'
import { openPdfPreview } from '../../timeline/media/openPdfPreview.ts'

const MarkdownPreview = createDeferredComponent(
  async () => (await import('../../timeline/markdown/MarkdownPreview.tsx')).MarkdownPreview,
)

type Preview = { text: string; path: string; location: ProjectLocation }

export function MarkdownFilePreview({ text, path, location }: Preview) {
  // Keeps the same object while only `text` changes. A new context value on each render would
  // render all readers of the context again.
  const place = useMemo(() => ({ path, location, openFile: openLinkedFile }), [path, location])
  return (
    <div className="size-full overflow-y-auto">
      <Suspense fallback={<CenteredLoader />}>
        <DocumentPlaceContext value={place}>
          <MarkdownPreview content={text} />
        </DocumentPlaceContext>
      </Suspense>
    </div>
  )
}

/**
 * Opens a linked file. Markdown files open as a preview, unless the link refers to a line, which exists only
 * in the text.
 */
function openLinkedFile(path: string, lineNumber = 0): void {
  const { openFile, overlayMode } = useFileEditorStore.getState()
  openFile(path, overlayMode, false, {
    lineNumber,
    markdownPreview: !lineNumber && isMarkdownPath(path),
  }).catch(showFailure)
}

/** Offers to open a PDF file. The viewer opens in another window, which browsers only allow after a click. */
export function PdfFileView({ path, location }: { path: string; location: ProjectLocation }) {
  return (
    <EmptyState icon={FileText} title={t('PDF files open in the browser.')}>
      <Button variant="secondary" onPress={() => openPdfPreview(path, location)}>
        {t('Open')}
      </Button>
    </EmptyState>
  )
}
