import { memo, type MouseEvent } from 'react'
import { defaultRemarkPlugins, Streamdown, type Components } from 'streamdown'
import { FallbackBoundary } from '../../frame/controls/FallbackBoundary.tsx'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { DOCUMENT_ELEMENTS, FragmentLink, type ElementProps } from './renderer/documentElements.tsx'
import { PREVIEW_HTML_PLUGINS } from './renderer/htmlPlugins.ts'
import {
  findBareAddressesAfterParsing,
  flattenStrongRuns,
  mathMarkdownPlugin,
} from './renderer/syntaxPlugins.ts'

const SYNTAX_PLUGINS = [
  defaultRemarkPlugins.gfm!,
  findBareAddressesAfterParsing,
  flattenStrongRuns,
  mathMarkdownPlugin,
]
const ELEMENTS = { ...DOCUMENT_ELEMENTS, a: PreviewLink } as Components

/** A Markdown file as a page. Brings the parser: load it on first use. */
export const MarkdownPreview = memo(function MarkdownPreview({
  content,
  compact = false,
}: {
  content: string
  compact?: boolean
}) {
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- keys must be able to scroll it
    <div
      tabIndex={0}
      className={`h-full overflow-y-auto outline-none contain-paint ${compact ? 'px-4 py-3' : 'px-8 py-6'}`}
    >
      <div
        className={`quorvane-markdown-preview mx-auto max-w-3xl ${compact ? 'quorvane-markdown-preview--compact text-sm' : 'text-base'}`}
      >
        <FallbackBoundary
          resetKey={content}
          fallback={<p className="wrap-anywhere whitespace-pre-wrap">{content}</p>}
        >
          <Streamdown
            mode="static"
            className="quorvane-prose"
            remarkPlugins={SYNTAX_PLUGINS}
            rehypePlugins={PREVIEW_HTML_PLUGINS}
            components={ELEMENTS}
            parseIncompleteMarkdown={false}
            controls={false}
          >
            {content}
          </Streamdown>
        </FallbackBoundary>
      </div>
    </div>
  )
})

/** A relative address means another file of the project, not a page of this app. */
function PreviewLink(props: ElementProps<'a'>) {
  const { href = '', children } = props
  if (href.startsWith('#')) return <FragmentLink {...props} />
  if (!/^(?:https?|mailto):/i.test(href)) return <span title={href}>{children}</span>
  function handleClick(event: MouseEvent): void {
    event.preventDefault()
    openExternalWithToast(href)
  }
  return (
    <a href={href} target="_blank" rel="noreferrer noopener" onClick={handleClick}>
      {children}
    </a>
  )
}
