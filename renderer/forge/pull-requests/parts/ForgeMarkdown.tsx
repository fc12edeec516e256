import { LateDocumentMarkdown } from '../../../timeline/markdown/LateDocumentMarkdown.tsx'

/** Renders the Markdown of a comment or a description. */
export function ForgeMarkdown({ text }: { text: string }) {
  return (
    <div className="min-w-0 text-sm">
      <LateDocumentMarkdown text={text} />
    </div>
  )
}
