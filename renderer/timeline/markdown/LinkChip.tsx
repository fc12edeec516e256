import { Globe, Mail } from 'lucide-react'
import { useState, type MouseEvent, type ReactNode } from 'react'
import { openWrittenLink } from '../../browser/openWrittenLink.ts'
import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { ForgeIcon } from '../../frame/controls/ForgeIcon.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { isForgeUrl, linkChipLabel } from './chips/linkLabels.ts'
import { useImageAddress } from '../media/foreignImages.ts'
import { useLinkMetadata } from './chips/useLinkMetadata.ts'

type Props = { href: string; children: ReactNode }

const ICON = 'quorvane-inline-path-chip__icon'
/**
 * Provides the icons of sites that don't have one at the usual address. The service learns the site's name,
 * but nothing else about the link.
 */
const ICON_SERVICE = 'https://www.google.com/s2/favicons'

/**
 * A link to a web page. The page's title is only loaded when the user hovers over the link, so reading an
 * answer or moving the pointer past reveals nothing. Nothing is loaded for a link with a query: a malicious
 * web page may have made the agent put private data there.
 */
export function LinkChip({ href, children }: Props) {
  const url = parseUrl(href)
  const page = url && /^https?:$/.test(url.protocol) ? url : undefined
  const [isNoticed, setNoticed] = useState(false)
  const metadata = useLinkMetadata(page && !page.search && isNoticed ? href : undefined)
  const title = page && linkChipLabel(metadata?.title, href)

  function handleClick(event: MouseEvent): void {
    event.preventDefault()
    openWrittenLink(href)
  }
  const card = (
    <span className="flex max-w-80 flex-col gap-1 py-0.5 text-start break-normal">
      {title && <span className="font-medium wrap-anywhere">{title}</span>}
      {metadata?.description && <span className="line-clamp-3">{metadata.description}</span>}
      <span className="line-clamp-2 break-all text-muted">{href}</span>
    </span>
  )
  return (
    <Tooltip
      content={card}
      delay={500}
      closeDelay={100}
      className="pointer-events-none"
      onOpenChange={(isOpen) => isOpen && setNoticed(true)}
    >
      <a href={href} rel="noreferrer noopener" className="quorvane-inline-path-chip" onClick={handleClick}>
        <span className="quorvane-link-icon-slot">
          {page ? (
            <SiteIcon key={page.origin} url={page} isKnown={Boolean(metadata?.title)} />
          ) : (
            <Mail aria-hidden className={ICON} />
          )}
        </span>
        {children}
      </a>
    </Tooltip>
  )
}

/**
 * Loads a site's icon only once the host has found the link to be a public page, because agents also mention
 * addresses in the home network.
 */
function SiteIcon({ url, isKnown }: { url: URL; isKnown: boolean }) {
  const [isBroken, setBroken] = useState(false)
  const isWanted = isKnown && !isForgeUrl(url)
  const own = useImageAddress(`${url.origin}/favicon.ico`, isWanted)
  const listed = useImageAddress(
    `${ICON_SERVICE}?domain=${encodeURIComponent(url.hostname)}&sz=64`,
    isWanted && (isBroken || own.hasFailed === true),
  )
  const src = isBroken ? listed.src : own.src || listed.src
  if (isForgeUrl(url)) return <ForgeIcon className={ICON} />
  if (!src || !isKnown) return <Globe aria-hidden className={ICON} />
  return <img src={src} alt="" draggable={false} className={ICON} onError={() => setBroken(true)} />
}
