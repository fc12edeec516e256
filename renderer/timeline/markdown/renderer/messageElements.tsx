/*
 * Draws the code, links, pictures and videos of a message, and turns those that refer to a project
 * path, a file or a video into chips and cards. The components take text from the parsed `node`,
 * because `children` may already be React elements. Project paths only become chips if the item's
 * context has `openProjectRelativePath`. A link takes the first branch that fits its address, so
 * the order of the tests matters.
 */
import type { Components } from 'streamdown'
import {
  isDownloadableLocalHref,
  isLocalPathHref,
  parseLocalLinkUrl,
} from '../../../agents/transcript/localLinks.ts'
import { parseProjectPathRef, readPathCandidate, splitPathAndLines } from '../../projectPathRef.ts'
import { isPlayableVideoUrl } from '../../../state/conversation/projection/videos.ts'
import { mentionedFilesLocation, useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { ChatVideoCard } from '../../media/cards/ChatVideoCard.tsx'
import { ForeignImageGate } from '../../media/cards/ForeignImageGate.tsx'
import { MarkdownImage } from '../../media/cards/MarkdownImage.tsx'
import { PathRefChip } from '../chips/PathRefChip.tsx'
import { LocalFileLinkChip } from '../FilePathChip.tsx'
import { LinkChip } from '../LinkChip.tsx'
import { DOCUMENT_ELEMENTS, FragmentLink, textOfNode, type ElementProps } from './documentElements.tsx'

/**
 * The spread comes first, so that the entries after it win. `pre` keeps `CodeCopyFrame`, which
 * draws from its node and ignores its children, so `MarkdownCode` only shows code outside `pre`.
 */
export const MARKDOWN_ELEMENT_OVERRIDES = {
  ...DOCUMENT_ELEMENTS,
  code: MarkdownCode,
  a: MarkdownLink,
  img: MarkdownPicture,
  video: MarkdownVideo,
  // `MarkdownVideo` reads these from its own node, so they draw nothing themselves.
  source: () => null,
} as Components

function MarkdownCode({ node, children }: ElementProps<'code'>) {
  const context = useItemMarkdownContext() ?? {}
  const { projectRootNames, openProjectRelativePath } = context
  const text = textOfNode(node)
  const code = <code>{children}</code>
  if (!openProjectRelativePath) return code
  // If files have a location, a text that `readPathCandidate` rejects still counts when it is
  // exactly one of the root names.
  const reference = mentionedFilesLocation(context)
    ? (readPathCandidate(text) ?? (projectRootNames?.has(text) && ({ kind: 'file', path: text } as const)))
    : parseProjectPathRef(text)
  return reference ? (
    <PathRefChip
      reference={reference}
      written={text}
      isBareName={reference.path === text && projectRootNames?.has(text)}
    >
      {code}
    </PathRefChip>
  ) : (
    code
  )
}

function MarkdownLink(props: ElementProps<'a'>) {
  const openProjectRelativePath = useItemMarkdownContext()?.openProjectRelativePath
  const href = props.href?.trim() ?? ''
  const text = textOfNode(props.node)
  // Use a link's text as its label. A chip or a picture's button inside the link would be a second control.
  const label = props.node?.children.every(({ type }) => type === 'text') ? props.children : text || href
  if (!href) return props.children
  if (href.startsWith('#')) return <FragmentLink {...props} />

  const local = parseLocalLinkUrl(href)
  if (local) {
    const words = <span title={local.path}>{label}</span>
    if (!openProjectRelativePath) return words
    // Many agents write `[cart.ts:12](src/cart.ts#L12)`. The chip already shows the line, so remove it from
    // the name.
    const { path, line } = splitPathAndLines(text)
    // With `cart.ts:12` the lines agree, so `written` is the whole text and `name` is `cart.ts`. A
    // text such as `the cart` matches neither way and is only passed as `name`.
    const isPlace = path === local.path || (line !== undefined && 'line' in local && line === local.line)
    return (
      <PathRefChip
        reference={local}
        {...(isPlace && { written: text })}
        {...(path !== local.path && { name: isPlace ? path : text })}
      >
        {words}
      </PathRefChip>
    )
  }
  // The key makes React start a new card when the address changes.
  if (isPlayableVideoUrl(href)) return <ChatVideoCard key={href} src={href} name={text} />
  if (isDownloadableLocalHref(href)) return <LocalFileLinkChip src={href} name={text} />
  if (/^(?:https?|mailto):/i.test(href)) {
    return <LinkChip href={href}>{label}</LinkChip>
  }
  // Show a path that can't be opened as text. As a link, it would lead to a page of this app.
  if (isLocalPathHref(href) || /^quorvane-local:|^file:/i.test(href)) return <span title={href}>{label}</span>
  return (
    <a href={href} target="_blank" rel="noreferrer noopener">
      {label}
    </a>
  )
}

function MarkdownPicture({ src, alt, width, height }: ElementProps<'img'>) {
  if (typeof src !== 'string' || !src) return null
  if (isPlayableVideoUrl(src)) return <ChatVideoCard key={src} src={src} name={alt} />
  // A width of `320` becomes 320, but `50%` gives NaN and `0` gives 0, so both are left undefined.
  return (
    <ForeignImageGate src={src} alt={alt}>
      <MarkdownImage
        src={src}
        alt={alt}
        width={Number(width) || undefined}
        height={Number(height) || undefined}
      />
    </ForeignImageGate>
  )
}

function MarkdownVideo({ node, title }: ElementProps<'video'>) {
  // The video's own `src` comes before those of its children. An empty one also ends the search,
  // and then nothing is drawn.
  const src = [node, ...(node?.children ?? [])]
    .map((element) => element?.type === 'element' && element.properties.src)
    .find((value) => typeof value === 'string')
  return src ? <ChatVideoCard key={src} src={src} name={title} mimeType="video/*" /> : null
}
