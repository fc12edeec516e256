import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import { pickUsageRings } from '../../contracts/records/usage/usageRings.ts'
import type { UsageWindow } from '../../contracts/records/usage/usageSnapshot.ts'
import { memo } from '../../frame/text/memo.ts'
import { clamp } from '../../frame/util/clamp.ts'
import { usageToneColor } from '../usageFormat.ts'

type Props = {
  /** The id of the usage provider. */
  kind: string
  windows: readonly UsageWindow[]
  /** The diameter in pixels. */
  size?: number
  showProviderIcon?: boolean
  ringGroup?: string | undefined
}

const TRACK = 'color-mix(in oklab, var(--foreground) 18%, transparent)'

/**
 * Shows the two most important limits of an account as rings around its icon. Hidden from screen readers, so
 * the numbers must be shown beside it.
 */
export const ProviderUsageCircle = memo(function ProviderUsageCircle(props: Props) {
  const { kind, windows, size = 28, showProviderIcon = true, ringGroup } = props
  const { outer, inner } = pickUsageRings(kind, windows, ringGroup)
  return (
    <span
      aria-hidden
      // Buttons set the size of all icons inside them, so override it.
      className="relative inline-grid shrink-0 place-items-center [&_svg]:size-full!"
      style={{ width: size, height: size }}
    >
      <svg viewBox="0 0 24 24" className="absolute inset-0 -rotate-90">
        <Ring radius={11} window={outer} />
        {inner && <Ring radius={7.5} window={inner} />}
      </svg>
      {showProviderIcon && <AgentProviderIcon kind={kind} fallbackLabel={kind} className="size-2.5" />}
    </span>
  )
})

function Ring({ radius, window }: { radius: number; window: UsageWindow | undefined }) {
  const circle = { cx: 12, cy: 12, r: radius, fill: 'none', strokeWidth: 1.75 }
  const length = 2 * Math.PI * radius
  const used = clamp(window?.usedPercent ?? 0, { min: 0, max: 100 })
  return (
    <>
      <circle {...circle} stroke={TRACK} />
      {/* Skip an empty arc, because its round line cap would still show a dot. */}
      {used > 0 && (
        <circle
          {...circle}
          stroke={usageToneColor(window?.usedPercent)}
          strokeLinecap="round"
          strokeDasharray={`${(used / 100) * length} ${length}`}
        />
      )}
    </>
  )
}
