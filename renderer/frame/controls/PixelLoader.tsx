/*
 * Draws a loading indicator as an SVG of rounded squares, three to a row, with a blurred glow
 * behind them. The component runs no timer of its own. It hands duration, delay and colour to the
 * CSS as custom properties, and names the pattern in a data attribute.
 */
import { type CSSProperties, useId, useInsertionEffect, useState } from 'react'
import { t } from '../text/t.ts'
import { ensurePixelLoaderStyles } from './pixelLoaderStyles.ts'
import { cycleDuration, PIXEL_CELLS, PIXEL_PATTERN_NAMES, type PixelPattern } from './pixelPatterns.ts'

const SIZES = { xxs: 'size-3', xs: 'size-3.5', sm: 'size-4', md: 'size-6', lg: 'size-8' }

/** All loaders of a page use the same random pattern, so that they match. */
const pagePattern = PIXEL_PATTERN_NAMES[Math.floor(Math.random() * PIXEL_PATTERN_NAMES.length)] ?? 'waveLR'

export interface PixelLoaderProps {
  size?: keyof typeof SIZES
  color?: string
  pattern?: PixelPattern
  /** Milliseconds per step of the animation. */
  speed?: number
  isAnimated?: boolean
  className?: string
  style?: CSSProperties
}

/** The loading indicator of the whole product. */
export function PixelLoader({
  size = 'sm',
  color = 'currentColor',
  pattern = pagePattern,
  speed = 160,
  isAnimated = true,
  className = '',
  style,
}: PixelLoaderProps) {
  // `url(#…)` looks up ids in the whole document, so each loader needs its own filter id.
  const glowId = useId()
  // Keeps the pattern of the first render. A later change of `pattern` has no effect until the
  // loader is mounted again, while `speed` and `color` still apply.
  const [shownPattern] = useState(pattern)
  // Start at a random step, so that several loaders on one screen don't move in unison.
  const [elapsed] = useState(() => Math.floor(Math.random() * 10_000))
  // Insertion effects run before layout effects, so the styles are requested before those can
  // measure anything.
  useInsertionEffect(ensurePixelLoaderStyles, [])

  // A negative delay starts a CSS animation partway: 4000 becomes -4000ms, as if it had already
  // run for four seconds. These entries are spread after `style`, so they win over the caller's.
  const variables = {
    '--pixel-loader-duration': `${cycleDuration(shownPattern, speed)}ms`,
    '--pixel-loader-delay': `${-elapsed}ms`,
    '--pixel-loader-color': color,
  }
  return (
    <svg
      role="img"
      aria-label={t('Loading')}
      viewBox="0 0 100 100"
      data-pattern={shownPattern}
      className={`quorvane-pixel-loader ${SIZES[size]}${isAnimated ? ' quorvane-pixel-loader--animated' : ''} ${className}`}
      style={{ ...style, ...variables } as CSSProperties}
    >
      <filter id={glowId} x="-100%" y="-100%" width="300%" height="300%">
        <feGaussianBlur in="SourceGraphic" stdDeviation="13.333" result="near" />
        <feGaussianBlur in="SourceGraphic" stdDeviation="32" result="far" />
        <feMerge>
          <feMergeNode in="far" />
          <feMergeNode in="near" />
          <feMergeNode in="SourceGraphic" />
        </feMerge>
      </filter>
      <g filter={`url(#${glowId})`}>
        {PIXEL_CELLS.map((cell) => (
          <rect
            key={cell}
            className={`quorvane-pixel-loader__cell quorvane-pixel-loader__cell--${cell}`}
            x={36.666 * (cell % 3)}
            y={36.666 * Math.floor(cell / 3)}
            width={26.666}
            height={26.666}
            rx={3.19992}
          />
        ))}
      </g>
    </svg>
  )
}
