import { useId } from 'react'

const SHIELD = 'M12 2.75 4.5 5.75v6.5c0 4.5 3 7.5 7.5 9 4.5-1.5 7.5-4.5 7.5-9v-6.5z'
const TOP = 2.75
const HEIGHT = 18.5

/** A shield that is filled according to the position of the selected policy in its list. */
export function PermissionLevelIcon({ position, count }: { position: number; count: number }) {
  const clipId = useId()
  const share = count > 1 ? position / (count - 1) : 0
  return (
    <svg aria-hidden viewBox="0 0 24 24" className="size-4">
      <clipPath id={clipId}>
        <rect width={24} height={24} y={TOP + HEIGHT * (1 - share)} />
      </clipPath>
      <path d={SHIELD} fill="currentColor" opacity={0.4} clipPath={`url(#${clipId})`} />
      <path d={SHIELD} fill="none" stroke="currentColor" strokeWidth={1.5} strokeLinejoin="round" />
    </svg>
  )
}
