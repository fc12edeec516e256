import { Eye, EyeOff, Image } from 'lucide-react'
import type { ReactNode } from 'react'
import { ResponsiveContextMenuTrigger } from '../../../frame/controls/menu/ResponsiveContextMenuTrigger.tsx'
import { t } from '../../../frame/text/t.ts'
import { imageSiteOf, useImageSitesStore, useMayFetchImage } from '../useImageSitesStore.ts'

type Props = { src: string; alt?: string | undefined; children: ReactNode }

/**
 * Wraps an image that a text refers to by its address. An image on another site is only loaded once the user
 * wants to see it, because its address may contain private data that the agent has read.
 */
export function ForeignImageGate({ src, alt, children }: Props) {
  const site = imageSiteOf(src)
  const isAlwaysShown = useImageSitesStore(({ sites }) => site !== undefined && sites.includes(site))
  const isShown = useMayFetchImage(src)
  if (!site) return children

  const toggle = isAlwaysShown
    ? { id: 'ask', label: t('Ask before showing images from {site}', { site }), icon: <EyeOff /> }
    : { id: 'always', label: t('Always show images from {site}', { site }), icon: <Eye /> }
  return (
    <ResponsiveContextMenuTrigger
      as="span"
      label={alt || t('Image')}
      items={[toggle]}
      onAction={(id) => useImageSitesStore.getState().setShown(site, id === 'always')}
    >
      {isShown ? (
        <span className="contents">{children}</span>
      ) : (
        <button
          type="button"
          title={src}
          aria-label={t('Show image from {site}', { site })}
          className="quorvane-inline-path-chip"
          onClick={(event) => {
            // The image may be inside a link, which this press must not open.
            event.preventDefault()
            event.stopPropagation()
            useImageSitesStore.getState().want(src)
          }}
        >
          <Image aria-hidden className="quorvane-inline-path-chip__icon" />
          <span className="quorvane-inline-path-chip__name">{alt || t('Image')}</span>
          <span className="quorvane-inline-path-chip__line">{`· ${site}`}</span>
        </button>
      )}
    </ResponsiveContextMenuTrigger>
  )
}
