import { Suspense } from 'react'
import { createDeferredComponent } from '../../../shell/deferred/createDeferredComponent.tsx'

const DocumentMarkdown = createDeferredComponent(() =>
  import('../../../timeline/markdown/DocumentMarkdown.tsx').then((module) => module.DocumentMarkdown),
)

/** What people write on the forge. */
export function ForgeMarkdown({ text }: { text: string }) {
  return (
    <div className="min-w-0 text-sm">
      <Suspense fallback={<p className="wrap-anywhere whitespace-pre-wrap">{text}</p>}>
        <DocumentMarkdown content={text} keepsLineBreaks />
      </Suspense>
    </div>
  )
}
