import type { ReactNode } from 'react'
import { useShimmerRef } from '../../agents/icon/useAnimationClock.ts'

type Props = { isRunning: boolean; className?: string; children: ReactNode }

/** Text with a moving highlight while its work is running. */
export function ShimmerLabel({ isRunning, className = '', children }: Props) {
  return (
    <span ref={useShimmerRef(isRunning)} className={`${isRunning ? 'quorvane-shimmer' : ''} ${className}`}>
      {children}
    </span>
  )
}
