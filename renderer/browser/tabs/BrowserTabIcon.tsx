/*
 * Picks the icon of a tab. Loading comes first, then the icons of internal pages, then the page's
 * favicon, with a globe when nothing else applies.
 */
import { Download, Globe, KeyRound } from 'lucide-react'
import { useState } from 'react'
import type { BrowserInternalPage } from '../../contracts/records/hosts/browser.ts'

type Props = { loading?: boolean; faviconUrl?: string; internalPage?: BrowserInternalPage }

export function BrowserTabIcon({ loading, faviconUrl, internalPage }: Props) {
  if (loading) {
    return (
      <span aria-hidden className="grid size-4 shrink-0 place-items-center">
        <span className="size-2 animate-pulse rounded-full bg-accent" />
      </span>
    )
  }
  if (internalPage === 'downloads') return <Download aria-hidden className="size-4 shrink-0" />
  if (internalPage === 'passwords') return <KeyRound aria-hidden className="size-4 shrink-0" />
  // The key mounts a new Favicon for each address. Otherwise, a failure of the former one would
  // leave the globe in place after the tab moves to a page with a working icon.
  if (faviconUrl) return <Favicon key={faviconUrl} url={faviconUrl} />
  return <Globe aria-hidden className="size-4 shrink-0 text-muted" />
}

function Favicon({ url }: { url: string }) {
  // Once set, it stays set for this instance, so a broken image isn't tried again.
  const [hasFailed, setHasFailed] = useState(false)
  if (hasFailed) return <Globe aria-hidden className="size-4 shrink-0 text-muted" />
  return (
    <img
      src={url}
      alt=""
      loading="lazy"
      draggable={false}
      className="size-4 shrink-0"
      onError={() => setHasFailed(true)}
    />
  )
}
