import { createDeferredComponent } from '../../frame/deferred/createDeferredComponent.tsx'
import { FileText } from 'lucide-react'
import { Suspense } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { openPdfPreview } from '../../timeline/media/openPdfPreview.ts'

const MarkdownPreview = createDeferredComponent(
  async () => (await import('../../timeline/markdown/MarkdownPreview.tsx')).MarkdownPreview,
)

export function MarkdownFilePreview({ text }: { text: string }) {
  return (
    <div className="size-full overflow-y-auto">
      <Suspense fallback={<CenteredLoader />}>
        <MarkdownPreview content={text} />
      </Suspense>
    </div>
  )
}

/** The viewer is another window, and that opens only on a press. */
export function PdfFileView({ path, location }: { path: string; location: ProjectLocation }) {
  return (
    <EmptyState icon={FileText} title={t('PDF files open in the browser.')}>
      <Button variant="secondary" onPress={() => openPdfPreview(path, location)}>
        {t('Open')}
      </Button>
    </EmptyState>
  )
}
