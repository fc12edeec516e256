import { Suspense } from 'react'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'

const DocumentMarkdown = createDeferredComponent(() =>
  import('./DocumentMarkdown.tsx').then((module) => module.DocumentMarkdown),
)

/** For screens that don't load the parser themselves: until it is there, the text stands as it was written. */
export function LateDocumentMarkdown({ text }: { text: string }) {
  return (
    <Suspense fallback={<p className="wrap-anywhere whitespace-pre-wrap">{text}</p>}>
      <DocumentMarkdown content={text} keepsLineBreaks />
    </Suspense>
  )
}
