import { type MouseEvent } from 'react'
import { defaultRemarkPlugins, Streamdown, type Components } from 'streamdown'
import { memo } from '../../frame/text/memo.ts'
import { useActiveLocale } from '../../frame/text/useActiveLocale.ts'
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

/**
 * Markdown that somebody else wrote: it can open web pages, and reach nothing of this machine. Brings the parser: load it
 * on first use.
 */
export const DocumentMarkdown = memo(function DocumentMarkdown({ content }: { content: string }) {
  // The renderer remembers what it drew for a text.
  const locale = useActiveLocale()
  return (
    <FallbackBoundary
      resetKey={content}
      fallback={<p className="wrap-anywhere whitespace-pre-wrap">{content}</p>}
    >
      <Streamdown
        key={locale}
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
