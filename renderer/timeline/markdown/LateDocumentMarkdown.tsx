import { Suspense } from 'react'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'

const DocumentMarkdown = createDeferredComponent(() =>
  import('./DocumentMarkdown.tsx').then((module) => module.DocumentMarkdown),
)

/** For screens that don't load the parser themselves. Shows the plain text until the parser has loaded. */
export function LateDocumentMarkdown({ text }: { text: string }) {
  return (
    <Suspense fallback={<p className="wrap-anywhere whitespace-pre-wrap">{text}</p>}>
      <DocumentMarkdown content={text} keepsLineBreaks />
    </Suspense>
  )
}
