import { Eye, EyeOff, Image } from 'lucide-react'
import { ResponsiveContextMenuTrigger } from '../../../frame/controls/menu/ResponsiveContextMenuTrigger.tsx'
import { t } from '../../../frame/text/t.ts'
import { imageSiteOf, useImageSitesStore, useMayFetchImage } from '../useImageSitesStore.ts'
import { MarkdownImage } from './MarkdownImage.tsx'

type Props = { src: string; alt?: string; width?: number; height?: number }

/**
 * An image that a text names by its address. Asking another site for it may tell that site what the agent has read, so a
 * foreign one is fetched once somebody wants to see it.
 */
export function ForeignImageGate(props: Props) {
  const { src, alt } = props
  const site = imageSiteOf(src)
  const isAlwaysShown = useImageSitesStore(({ sites }) => site !== undefined && sites.includes(site))
  const isShown = useMayFetchImage(src)
  if (!site) return <MarkdownImage {...props} />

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
        <span className="contents">
          <MarkdownImage {...props} />
        </span>
      ) : (
        <button
          type="button"
          title={src}
          aria-label={t('Show image from {site}', { site })}
          className="quorvane-inline-path-chip"
          onClick={() => useImageSitesStore.getState().want(src)}
        >
          <Image aria-hidden className="quorvane-inline-path-chip__icon" />
          <span className="quorvane-inline-path-chip__name">{alt || t('Image')}</span>
          <span className="quorvane-inline-path-chip__line">{`· ${site}`}</span>
        </button>
      )}
    </ResponsiveContextMenuTrigger>
  )
}
