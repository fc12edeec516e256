import { Chip } from '@heroui/react/chip'
import type { InsightTone } from '../../insightContent.tsx'

const COLORS = {
  positive: 'success',
  negative: 'danger',
  accent: 'accent',
  warning: 'warning',
  neutral: 'default',
} as const

export function ToneChip({ label, tone }: { label: string; tone: InsightTone }) {
  return (
    <Chip size="sm" variant="soft" color={COLORS[tone]} className="shrink-0 tabular-nums">
      {/*
       * Mix in the foreground color, because the default green has too little contrast on a tinted surface.
       */}
      <span className="text-[color-mix(in_oklab,currentColor_75%,var(--foreground))]">{label}</span>
    </Chip>
  )
}
