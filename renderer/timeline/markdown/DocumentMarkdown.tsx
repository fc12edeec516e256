import { type ComponentProps, type MouseEvent, useContext } from 'react'
import { Streamdown, type Components } from 'streamdown'
import { memo } from '../../frame/text/memo.ts'
import { useActiveLocale } from '../../frame/text/useActiveLocale.ts'
import { FallbackBoundary } from '../../frame/controls/FallbackBoundary.tsx'
import { openWrittenLink } from '../../browser/openWrittenLink.ts'
import { ForeignImageGate } from '../media/cards/ForeignImageGate.tsx'
import { useImageAddress } from '../media/foreignImages.ts'
import { isWebUrl } from '../media/localMediaUrls.ts'
import { useHostMediaSource } from '../media/useHostMediaSource.ts'
import { DocumentPlaceContext, lineOfAddress, resolveFromDocument } from './documentPlace.ts'
import { DOCUMENT_ELEMENTS, FragmentLink, type ElementProps } from './renderer/documentElements.tsx'
import { PREVIEW_HTML_PLUGINS } from './renderer/htmlPlugins.ts'
import { COMMENT_SYNTAX, DOCUMENT_SYNTAX } from './renderer/syntaxPlugins.ts'

const ELEMENTS = {
  ...DOCUMENT_ELEMENTS,
  a: PreviewLink,
  img: PreviewPicture,
  // A `source` element offers other sizes or colours of a picture. Leave it out, because the browser would
  // load these by itself, bypassing `PreviewPicture`.
  source: () => null,
} as Components

/**
 * Renders untrusted Markdown. Its links can open web pages and files, but from a document in a project only
 * that project's files. Imports the parser, which is large, so load this component on first use.
 */
export const DocumentMarkdown = memo(function DocumentMarkdown({
  content,
  keepsLineBreaks = false,
}: {
  content: string
  /** Keeps single line breaks, which people expect in a comment, but not in a file. */
  keepsLineBreaks?: boolean
}) {
  // The renderer caches its output for each text. So create a new renderer when the app's language changes.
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
        remarkPlugins={keepsLineBreaks ? COMMENT_SYNTAX : DOCUMENT_SYNTAX}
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

/**
 * A link in a previewed file. A relative address refers to another file of the project, and not to a page of
 * this app.
 */
function PreviewLink(props: ElementProps<'a'>) {
  const { href = '', children } = props
  const place = useContext(DocumentPlaceContext)
  if (href.startsWith('#')) return <FragmentLink {...props} />
  const file = place && resolveFromDocument(place.path, href)
  if (file)
    return (
      <button
        type="button"
        className="quorvane-path-link"
        title={file}
        onClick={() => place.openFile(file, lineOfAddress(href))}
      >
        {children}
      </button>
    )
  if (!/^(?:https?|mailto):/i.test(href)) return <span title={href}>{children}</span>
  function handleClick(event: MouseEvent): void {
    event.preventDefault()
    openWrittenLink(href)
  }
  return (
    <a href={href} target="_blank" rel="noreferrer noopener" onClick={handleClick}>
      {children}
    </a>
  )
}

function PreviewPicture({ node: _node, src, alt = '', ...props }: ElementProps<'img'>) {
  const address = typeof src === 'string' && src.startsWith('//') ? `https:${src}` : src
  if (typeof address === 'string' && isWebUrl(address))
    return (
      <ForeignImageGate src={address} alt={alt}>
        <FetchedPicture {...props} src={address} alt={alt} />
      </ForeignImageGate>
    )
  return <NearPicture {...props} src={src} alt={alt} />
}

function FetchedPicture({ src, alt, ...props }: ComponentProps<'img'> & { src: string }) {
  const image = useImageAddress(src)
  return image.src ? <img {...props} src={image.src} alt={alt} /> : <span>{alt}</span>
}

function NearPicture({ src, alt, ...props }: ComponentProps<'img'>) {
  const place = useContext(DocumentPlaceContext)
  const isWhole = typeof src === 'string' && /^data:/i.test(src)
  const file = place && typeof src === 'string' ? resolveFromDocument(place.path, src) : undefined
  const { source } = useHostMediaSource(file ? place?.location : null, file ?? '')
  const shown = isWhole ? src : source?.url
  return shown ? <img {...props} src={shown} alt={alt} /> : <span>{alt}</span>
}
