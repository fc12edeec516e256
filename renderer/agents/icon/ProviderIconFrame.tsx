import type { CSSProperties, ReactNode } from 'react'
import type { ProviderIconProps } from './providerIconRegistry.ts'
import { useScanBandRef } from './useAnimationClock.ts'

type Props = ProviderIconProps & {
  /** The icon's shape as a mask for the animation while the agent works. */
  mask?: CSSProperties
  children: ReactNode
}

/**
 * The common parts of all agent icons: the colour, the animation while working, and the check mark when done.
 */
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
