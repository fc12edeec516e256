import type { ReactNode } from 'react'
import { PixelLoader, type PixelLoaderProps } from './PixelLoader.tsx'

type Props = Pick<PixelLoaderProps, 'size'> & {
  /** Explains why loading takes longer. */
  children?: ReactNode
}

/** Fills an area while its content loads. It appears with a delay, so that short waits show nothing. */
export function CenteredLoader({ size = 'lg', children }: Props) {
  return (
    <div
      role="status"
      className="appears-late grid size-full place-content-center justify-items-center gap-3 text-muted"
    >
      <PixelLoader size={size} />
      {children && <p className="px-6 text-center text-sm">{children}</p>}
    </div>
  )
}
