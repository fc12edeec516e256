import { Check, TriangleAlert, X } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { KeyHint } from '../../../frame/controls/KeyHint.tsx'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { formatKeybinding, keybindingFromEvent } from '../../../shell/keys/keyChords.ts'
import { setShortcutCaptureActive } from '../../../shell/keys/shortcutCapture.ts'

type Props = {
  /** Whether the recorded keys will run only this command, even if another command already uses them. */
  allowOverride: boolean
  platform: string
  resolveConflict: (chord: string) => string | undefined
  onCommit: (chord: string) => void
  onCancel: () => void
}

export function ShortcutRecorder({ allowOverride, platform, resolveConflict, onCommit, onCancel }: Props) {
  const { chord, isReady } = useRecordedChord(platform, onCancel)
  if (!chord) {
    return (
      <div className="flex items-center gap-2">
        <span role="status" className="text-xs text-accent-soft-foreground motion-safe:animate-pulse">
          {isReady && t('Press the keys…')}
        </span>
        {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- it replaces the button that was pressed */}
        <Button autoFocus size="sm" variant="ghost" onPress={onCancel}>
          {t('Cancel')}
        </Button>
      </div>
    )
  }
  const conflict = resolveConflict(chord)
  return (
    <div
      role="presentation"
      data-overlay-escape-owner
      className="flex min-w-0 items-center gap-1"
      onKeyDownCapture={({ key }) => key === 'Escape' && onCancel()}
    >
      {conflict && <ConflictNote conflict={conflict} overrides={allowOverride} />}
      <KeyHint className="mx-1 text-foreground!">{formatKeybinding(chord, platform)}</KeyHint>
      {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the user's hands are on the keyboard */}
      <IconButton
        autoFocus
        size="sm"
        label={t('Save shortcut')}
        tooltip={false}
        onPress={() => onCommit(chord)}
      >
        <Check />
      </IconButton>
      <IconButton size="sm" label={t('Cancel')} tooltip={false} onPress={onCancel}>
        <X />
      </IconButton>
    </div>
  )
}

function ConflictNote({ conflict, overrides }: { conflict: string; overrides: boolean }) {
  const text = overrides
    ? t('Overrides “{conflict}”', { conflict })
    : t('Already used by “{conflict}”', { conflict })
  return (
    <span
      role="status"
      title={
        overrides
          ? text
          : t('“{conflict}” has this shortcut too. Where both apply, only one of them runs.', { conflict })
      }
      className="flex min-w-0 items-center gap-1 text-xs text-warning"
    >
      <TriangleAlert aria-hidden className="size-3.5 shrink-0" />
      <span className="truncate">{text}</span>
    </span>
  )
}

/**
 * Returns the next key combination that the user presses. Until then, the window's shortcuts are disabled.
 * The desktop app's global ones stay disabled until the recorder closes.
 */
function useRecordedChord(platform: string, onCancel: () => void) {
  const [isReady, setIsReady] = useState(false)
  const [chord, setChord] = useState<string>()
  useEffect(() => {
    // Suspends the desktop app's global shortcuts. Failures are ignored, because they only occur in a
    // browser, where there are no such shortcuts.
    const suspend = (suspended: boolean) =>
      callHost('setGlobalShortcutsSuspended', { suspended }).catch(() => undefined)
    void suspend(true).then(() => setIsReady(true))
    return () => void suspend(false)
  }, [])

  const cancel = useEffectEvent(onCancel)
  useLayoutEffect(() => {
    if (!isReady || chord) return undefined
    function handleKey(event: KeyboardEvent) {
      event.preventDefault()
      event.stopImmediatePropagation()
      const pressed = keybindingFromEvent(event, platform)
      if (pressed === 'esc') cancel()
      else if (pressed) setChord(pressed)
    }
    setShortcutCaptureActive(true)
    window.addEventListener('keydown', handleKey, true)
    return () => {
      setShortcutCaptureActive(false)
      window.removeEventListener('keydown', handleKey, true)
    }
  }, [isReady, chord, platform])
  return { chord, isReady }
}
