import type { Nodes } from 'mdast'
import { readMarkdown } from '../../markdown/renderer/parserBudget.ts'
import { WINDOWED_TEXT_THRESHOLD } from '../../markdown/text/plainText.ts'

export type MarkdownLink = {
  /** `link` and `image` are written in Markdown, `img` and `video` as HTML tags. */
  kind: 'link' | 'image' | 'img' | 'video'
  href: string
  label: string
}

const UNSHOWN_HTML =
  /<!--[\s\S]*?(?:-->|$)|<(script|style|template|textarea|title|noscript|iframe|object)\b[\s\S]*?(?:<\/\1\s*>|$)/gi
const MEDIA_TAG = /<(\/?video|source|img)(?=[\s/>])((?:"[^"]*"|'[^']*'|[^"'<>])*)>/gi

/** Returns everything that a text links to or embeds, in order. */
export function scanMarkdownLinks(markdown: string): MarkdownLink[] {
  if (!/\]\(|\]:|<(?:img|video|source)/i.test(markdown)) return []
  const nodes = parse(markdown)
  const definitions = new Map(
    nodes
      .toReversed()
      .flatMap((node) => (node.type === 'definition' ? [[node.identifier, node.url] as const] : [])),
  )
  let isInVideo = false

  const tagsOf = (html: string) =>
    [...html.replace(UNSHOWN_HTML, '').matchAll(MEDIA_TAG)].flatMap(
      ([, written, attributes]): MarkdownLink[] => {
        const tag = written!.toLowerCase()
        if (tag.endsWith('video')) isInVideo = tag === 'video' && !attributes!.endsWith('/')
        const href = attributeOf(attributes!, 'src')
        if (!href || (tag === 'source' && !isInVideo)) return []
        return [
          {
            kind: tag === 'img' ? 'img' : 'video',
            href,
            label: attributeOf(attributes!, tag === 'img' ? 'alt' : 'title'),
          },
        ]
      },
    )

  return nodes.flatMap((node): MarkdownLink[] => {
    if (node.type === 'html') return tagsOf(node.value)
    const isReference = node.type === 'linkReference' || node.type === 'imageReference'
    const href = isReference
      ? definitions.get(node.identifier)
      : (node.type === 'link' || node.type === 'image') && node.url
    if (!href) return []
    const label = flatten(node)
      .map((inner) => ('value' in inner ? inner.value : 'alt' in inner ? inner.alt : ''))
      .join('')
    return [{ kind: node.type.startsWith('image') ? 'image' : 'link', href, label: label.trim() }]
  })
}

/**
 * Parses a text, or returns nothing if it is too long or nested too deeply. This runs in selectors, where no
 * error boundary would catch an error.
 */
function parse(markdown: string): Nodes[] {
  try {
    return markdown.length < WINDOWED_TEXT_THRESHOLD ? flatten(readMarkdown(markdown)) : []
  } catch {
    return []
  }
}

/** Not recursive, because an agent's text may be nested so deeply that the call stack would overflow. */
function flatten(root: Nodes): Nodes[] {
  const nodes: Nodes[] = []
  const pending = [root]
  for (let node = pending.pop(); node; node = pending.pop()) {
    nodes.push(node)
    if ('children' in node) for (const child of node.children.toReversed()) pending.push(child)
  }
  return nodes
}

const NAMED_CHARACTERS: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

function attributeOf(attributes: string, name: string): string {
  const [, double, single, bare] =
    new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"']+))`, 'i').exec(attributes) ?? []
  return (double ?? single ?? bare ?? '')
    .trim()
    .replace(/&(?:#(x[\da-f]{1,5}|\d{1,6})|(amp|lt|gt|quot|apos));/g, (_, code?: string, named?: string) =>
      named ? NAMED_CHARACTERS[named]! : String.fromCodePoint(Number(`0${code}`)),
    )
}
