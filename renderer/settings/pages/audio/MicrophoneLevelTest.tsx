import { useEffect, useRef, useState } from 'react'
import { showMicrophoneError } from '../../../composer/voice/microphone.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { watchMicrophoneLevel } from './watchMicrophoneLevel.ts'

/** `onAllowed` is called after the user has allowed the use of the microphone. */
export function MicrophoneLevelTest({ onAllowed }: { onAllowed?: () => void }) {
  const [phase, setPhase] = useState<'idle' | 'starting' | 'running'>('idle')
  const [percent, setPercent] = useState(0)
  const test = useRef<AbortController>(undefined)
  useEffect(() => () => test.current?.abort(), [])
  const isRunning = phase === 'running'

  function start(): void {
    if (!('mediaDevices' in navigator)) return void toast.danger(t('No microphone can be used on this page.'))
    const { signal } = (test.current = new AbortController())
    setPhase('starting')
    watchMicrophoneLevel((level) => setPercent(Math.round(level * 100)), signal).then(
      () => {
        setPhase('running')
        onAllowed?.()
      },
      (error: unknown) => {
        setPhase('idle')
        showMicrophoneError(error)
      },
    )
  }
  function stop(): void {
    test.current?.abort()
    setPhase('idle')
    setPercent(0)
  }

  return (
    <div className="flex w-70 max-w-full shrink-0 items-center gap-3">
      <Button
        variant={isRunning ? 'danger' : 'secondary'}
        className="min-w-20"
        isPending={phase === 'starting'}
        onPress={isRunning ? stop : start}
      >
        {{ idle: t('Test'), starting: t('Starting…'), running: t('Stop') }[phase]}
      </Button>
      <div className="flex-1 space-y-1">
        <p className="flex justify-between text-xs text-muted">
          <span>{t('Input level')}</span>
          <span className="tabular-nums">{isRunning ? `${percent}%` : t('Off')}</span>
        </p>
        <div
          role="meter"
          aria-label={t('Input level')}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={percent}
          className="h-1.5 overflow-hidden rounded-full bg-default"
        >
          <div
            className={`h-full transition-[width] duration-75 motion-reduce:transition-none ${isRunning ? 'bg-success' : 'bg-muted'}`}
            style={{ width: `${Math.max(isRunning ? 3 : 0, percent)}%` }}
          />
        </div>
      </div>
    </div>
  )
}
