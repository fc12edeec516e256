import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import { t } from '../../../frame/text/t.ts'
import type { SetupLine } from './describeHexVoiceSetup.ts'

export const SETUP_TONE_CLASSES = { danger: 'text-danger', success: 'text-success' }

type Progress = number | 'indeterminate' | undefined
type Props = {
  number: number
  title: string
  complete: boolean
  action: ReactNode
  detail: SetupLine
  progress: Progress
  children?: ReactNode
}

export function SetupStepCard({
  number,
  title,
  complete,
  action,
  detail: { text, tone },
  progress,
  children,
}: Props) {
  return (
    <section aria-label={title}>
      <div className="flex min-h-control items-center gap-2">
        <span
          className={`grid size-5 place-items-center rounded-full border text-2xs ${complete ? 'border-success text-success' : 'border-border'}`}
        >
          {complete ? <Check role="img" aria-label={t('Done')} className="size-3" /> : number}
        </span>
        <h3 className="flex-1 text-sm font-medium text-foreground">{title}</h3>
        {action}
      </div>
      <div className="space-y-2 pl-7">
        {children}
        <p
          role={tone === 'danger' ? 'alert' : undefined}
          title={text}
          className={`line-clamp-2 min-h-lh ${tone ? SETUP_TONE_CLASSES[tone] : ''}`}
        >
          {text}
        </p>
        <SetupProgressBar label={title} progress={progress} />
      </div>
    </section>
  )
}

/** Keeps its height while nothing runs, so that the dialog doesn't jump. */
function SetupProgressBar({ label, progress }: { label: string; progress: Progress }) {
  if (progress === undefined) return <div className="h-1" />
  const percent = progress === 'indeterminate' ? undefined : Math.round(progress)
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      className="h-1 overflow-hidden rounded-full bg-default"
    >
      <div
        className={`h-full bg-accent transition-[width] duration-300 ${percent === undefined ? 'motion-safe:animate-pulse' : ''}`}
        style={{ width: `${percent ?? 33}%` }}
      />
    </div>
  )
}
