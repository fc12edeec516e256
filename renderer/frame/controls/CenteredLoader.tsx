import { PixelLoader, type PixelLoaderProps } from './PixelLoader.tsx'

/** Fills a place whose content is on its way. It shows late, so that short waits show nothing. */
export function CenteredLoader({ size = 'lg' }: Pick<PixelLoaderProps, 'size'>) {
  return (
    <div role="status" className="appears-late grid size-full place-items-center text-muted">
      <PixelLoader size={size} />
    </div>
  )
}
