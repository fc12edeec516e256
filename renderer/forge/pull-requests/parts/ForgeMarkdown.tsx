import { LateDocumentMarkdown } from '../../../timeline/markdown/LateDocumentMarkdown.tsx'

/** What people write on the forge. */
export function ForgeMarkdown({ text }: { text: string }) {
  return (
    <div className="min-w-0 text-sm">
      <LateDocumentMarkdown text={text} />
    </div>
  )
}
