/*
 * Draws a progress ring as two circles: a faint full track, and an arc on top whose length is set
 * by a dash pattern. Without a percentage only the track is shown. The view box is fixed at 16
 * units, so `size` scales the whole drawing, while the radius and stroke width are in those units.
 */
import type { ComponentProps } from 'react'

export type ThreadDockProgressRingProps = Omit<ComponentProps<'svg'>, 'radius' | 'strokeWidth'> & {
  percent?: number | undefined
  size?: number
  radius?: number
  strokeWidth?: number
  progressStroke?: string
  /** Shows a dot at the start while the progress is zero. */
  showZeroProgress?: boolean
}

export function ThreadDockProgressRing({
  percent,
  size = 16,
  radius = 6,
  strokeWidth = 1.65,
  progressStroke = 'var(--foreground)',
  showZeroProgress = false,
  className = '',
  ...attributes
}: ThreadDockProgressRingProps) {
  // At 25 percent and radius 6 the circumference is about 37.7, so the dash is about 9.4 long. The
  // percentage is limited to 0–100 first.
  const circumference = 2 * Math.PI * radius
  const circle = { cx: 8, cy: 8, r: radius, fill: 'none', strokeWidth }
  return (
    <svg
      aria-hidden
      viewBox="0 0 16 16"
      width={size}
      height={size}
      className={`shrink-0 ${className}`}
      {...attributes}
    >
      <circle {...circle} stroke="color-mix(in oklab, var(--foreground) 18%, transparent)" />
      {percent !== undefined && (percent > 0 || showZeroProgress) && (
        <circle
          {...circle}
          stroke={progressStroke}
          strokeLinecap="round"
          strokeDasharray={`${(Math.min(100, Math.max(0, percent)) / 100) * circumference} ${circumference}`}
          transform="rotate(-90 8 8)"
        />
      )}
    </svg>
  )
}
