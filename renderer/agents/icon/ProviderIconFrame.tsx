import type { CSSProperties, ReactNode } from 'react'
import type { ProviderIconProps } from './providerIconRegistry.ts'
import { useScanBandRef } from './useAnimationClock.ts'

type Props = ProviderIconProps & {
  /** The icon's shape, through which the band of light shines while the agent works. */
  mask?: CSSProperties
  children: ReactNode
}

/** What all provider icons share: the tone's colour, the motion of work and the mark of a thread that is done. */
export function ProviderIconFrame({ tone = 'inactive', className = '', mask, children }: Props) {
  return (
    <span aria-hidden className={`quorvane-provider-icon quorvane-provider-icon--${tone} ${className}`}>
      {children}
      {tone === 'working' && mask && <ScanLayer mask={mask} />}
      {tone === 'done' && (
        <svg className="quorvane-provider-icon__done-check" viewBox="0 0 24 24">
          <path d="M5 13l4 4L19 7" />
        </svg>
      )}
    </span>
  )
}

function ScanLayer({ mask }: { mask: CSSProperties }) {
  const band = useScanBandRef(true)
  return (
    <span className="quorvane-provider-icon__mask-scan" style={mask}>
      <span ref={band} className="quorvane-provider-icon__mask-scan-band" />
    </span>
  )
}

export function maskStyle(imageUrl: string): CSSProperties {
  const image = `url(${JSON.stringify(imageUrl)})`
  return { maskImage: image, WebkitMaskImage: image }
}
