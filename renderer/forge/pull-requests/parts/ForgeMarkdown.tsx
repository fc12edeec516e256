/*
 * Renders markdown as small text, in a box that may shrink inside flex rows.
 */
import { LateDocumentMarkdown } from '../../../timeline/markdown/LateDocumentMarkdown.tsx'

export function ForgeMarkdown({ text }: { text: string }) {
  return (
    <div className="min-w-0 text-sm">
      <LateDocumentMarkdown text={text} />
    </div>
  )
}
