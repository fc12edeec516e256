import { DocumentMarkdown } from './DocumentMarkdown.tsx'

/** Shows a Markdown file as a page. Imports the parser, so load this component on first use. */
export function MarkdownPreview({ content, compact = false }: { content: string; compact?: boolean }) {
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- keys must be able to scroll it
    <div
      tabIndex={0}
      className={`h-full overflow-y-auto outline-none contain-paint ${compact ? 'px-4 py-3' : 'px-8 py-6'}`}
    >
      <div
        className={`quorvane-markdown-preview mx-auto max-w-3xl ${compact ? 'quorvane-markdown-preview--compact text-sm' : 'text-base'}`}
      >
        <DocumentMarkdown content={content} />
      </div>
    </div>
  )
}
