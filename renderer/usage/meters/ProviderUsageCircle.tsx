import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import { pickUsageRings } from '../../contracts/records/usage/usageRings.ts'
import type { UsageWindow } from '../../contracts/records/usage/usageSnapshot.ts'
import { memo } from '../../frame/text/memo.ts'
import { clamp } from '../../frame/util/clamp.ts'
import { usageToneColor } from '../usageFormat.ts'

type Props = {
  /** The usage provider. */
  kind: string
  windows: readonly UsageWindow[]
  /** In pixels. */
  size?: number
  showProviderIcon?: boolean
  ringGroup?: string | undefined
}

const TRACK = 'color-mix(in oklab, var(--foreground) 18%, transparent)'

/** An account's two most telling limits as rings around its icon. The numbers belong beside it. */
export const ProviderUsageCircle = memo(function ProviderUsageCircle(props: Props) {
  const { kind, windows, size = 28, showProviderIcon = true, ringGroup } = props
  const { outer, inner } = pickUsageRings(kind, windows, ringGroup)
  return (
    <span
      aria-hidden
      // Buttons give every icon in them a size of their own.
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
      {/* A round end would show a dot where nothing is used. */}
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
