/*
 * Turns the path data of an icon into a component. The shape is used twice: as inline SVG for the
 * visible glyph, and as an image mask that the frame needs for its working animation.
 */
import type { ComponentType } from 'react'
import { maskStyle, ProviderIconFrame } from './ProviderIconFrame.tsx'
import type { ProviderIconProps } from './providerIconRegistry.ts'

export type ProviderIconSpec = {
  cssPrefix: string
  path: string
  viewBox?: string
  fillRule?: 'evenodd'
  /** An additional shape with a fainter colour. */
  secondaryPath?: string
}

export function createProviderIcon(spec: ProviderIconSpec): ComponentType<ProviderIconProps> {
  const { cssPrefix, path, viewBox = '0 0 24 24', fillRule = 'nonzero', secondaryPath } = spec
  // Leaves out `secondaryPath`, so the animation covers the main shape only.
  const image = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}"><path fill-rule="${fillRule}" d="${path}"/></svg>`
  // Made once per icon, outside the component, so all its instances and renders share one object.
  // Encoding keeps characters such as `#` from cutting the address short.
  const mask = maskStyle(`data:image/svg+xml,${encodeURIComponent(image)}`)

  return function ProviderGlyphIcon({ tone = 'inactive', className = '' }) {
    return (
      <ProviderIconFrame
        tone={tone}
        mask={mask}
        className={`${cssPrefix} ${cssPrefix}--${tone} ${className}`}
      >
        <svg
          className="quorvane-provider-icon__svg"
          viewBox={viewBox}
          fillRule={fillRule}
          clipRule={fillRule}
        >
          {secondaryPath && <path className="quorvane-provider-icon__shell" d={secondaryPath} />}
          <path className="quorvane-provider-icon__fill" d={path} />
        </svg>
      </ProviderIconFrame>
    )
  }
}
