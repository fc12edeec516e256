/*
 * Derives a short label for a link from its page title or, if that is missing or too short, from
 * the address alone. Known sites get labels built from their path segments, and other addresses
 * show their last segment as words, or else the host.
 */
import { parseUrl } from '../../../contracts/helpers/parseUrl.ts'

const FORGE_HOST = 'github.com'
const MIN_TITLE_LENGTH = 5
/**
 * Matches what follows the name in a page title such as "… by ada · Pull Request #12 · owner/repo · GitHub".
 */
const FORGE_PAGE_SUFFIX = /(?:(?: by \S+)? · Pull Request| · Issue) #\d+ · [^\s·]+\/[^\s·]+(?: · GitHub)?$/

export const isForgeUrl = (url: URL): boolean => url.host === FORGE_HOST

export function linkChipLabel(pageTitle: string | null | undefined, href: string): string {
  const title = oneLine(pageTitle ?? '')
  const issue = forgeIssueOf(href)
  const bare = title.replace(FORGE_PAGE_SUFFIX, '').trim()
  // The number comes from the address and the words from the title: "Fix totals by ada · Pull
  // Request #12 · owner/repo · GitHub" becomes "#12 · Fix totals".
  if (issue && bare) return `#${issue.number} · ${bare}`
  return title.length >= MIN_TITLE_LENGTH ? title : linkFallbackLabel(href)
}

export function linkFallbackLabel(href: string): string {
  const url = parseUrl(href)
  if (!url) return href
  const segments = segmentsOf(url)
  const last = segments.at(-1)
  // An undefined site label also means that a known site has an unfamiliar path, which then gets
  // the general label.
  return knownSiteLabel(url, segments) ?? (last ? humanize(last) : url.host)
}

function knownSiteLabel(url: URL, segments: string[]): string | undefined {
  const path = segments.join('/')
  if (url.host.endsWith('.atlassian.net'))
    return /(?:^|\/)browse\/([a-z][a-z\d]+-\d+)(?:\/|$)/i.exec(path)?.[1]
  if (url.host === 'linear.app') return /(?:^|\/)issue\/([^/]+)/.exec(path)?.[1]
  if (url.host === 'gitlab.com') {
    // The greedy group takes everything before the segment in front of `merge_requests`, so
    // `team/shop/-/merge_requests/12` gives `!12 · team/shop`.
    const [, group, number] = /^(.+)\/[^/]+\/merge_requests\/(\d+)(?:\/|$)/.exec(path) ?? []
    return number && `!${number} · ${group}`
  }
  if (!isForgeUrl(url)) return undefined
  const repository = segments.slice(0, 2).join('/')
  const issue = forgeIssueOf(url.href)
  if (issue) return `#${issue.number} · ${repository}`
  const [, , kind, id = ''] = segments
  // The id must be 7 to 40 hexadecimal digits, and the label keeps the first 7.
  if (kind === 'commit' && /^[\da-f]{7,40}$/i.test(id)) return `${repository}@${id.slice(0, 7)}`
  return segments.length === 2 ? repository : undefined
}

function forgeIssueOf(href: string) {
  const url = parseUrl(href)
  // For other sites the list is empty, so `kind` is undefined and the function returns undefined.
  // Segments after the number are ignored, so `owner/repo/pull/12/files` counts as well.
  const [owner = '', repository = '', kind, number = ''] = url && isForgeUrl(url) ? segmentsOf(url) : []
  return (kind === 'pull' || kind === 'issues') && /^\d+$/.test(number)
    ? { owner, repository, number }
    : undefined
}

function humanize(segment: string): string {
  // Keeps a key such as `ABC-12` whole, because the replacements below would turn its hyphen into
  // a space.
  if (/^[A-Z][A-Z\d]+-\d+$/.test(segment)) return segment
  // Turns `getting-started.html` into "Getting started". If nothing is left, as with `---`, the
  // segment is returned unchanged.
  const words = segment
    .replace(/\.[a-z\d]+$/i, '')
    .replace(/[-_]+/g, ' ')
    .trim()
  return words ? words[0]!.toUpperCase() + words.slice(1) : segment
}

function segmentsOf({ pathname }: URL): string[] {
  return pathname
    .split('/')
    .filter(Boolean)
    .map((segment) => {
      // Decoding throws on a malformed sequence such as `%zz`, and the segment then stays encoded.
      // Splitting comes first, so an encoded slash doesn't create another segment.
      try {
        return decodeURIComponent(segment)
      } catch {
        return segment
      }
    })
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()
