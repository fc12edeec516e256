import { useEffect } from 'react'
import { Button } from './controls/Button.tsx'
import { EmptyState } from './controls/EmptyState.tsx'
import { t } from './text/t.ts'

type ScreenProps = { onClose?: (() => void) | undefined }

/** Stands at the final place of a whole screen: whoever opens it is told so, and has a way back. */
export function notBuiltScreen<Props = object>(feature: string) {
  function Screen({ onClose }: Props & ScreenProps) {
    useEffect(() => {
      const closeOnEscape = (event: KeyboardEvent) => {
        if (event.key === 'Escape' && !event.defaultPrevented) onClose?.()
      }
      window.addEventListener('keydown', closeOnEscape)
      return () => window.removeEventListener('keydown', closeOnEscape)
    }, [onClose])
    return (
      <EmptyState className="bg-content" title={t('This part of Quorvane is not built yet.')}>
        {onClose && (
          <Button variant="secondary" onPress={onClose}>
            {t('Close')}
          </Button>
        )}
      </EmptyState>
    )
  }
  Screen.displayName = `NotBuilt(${feature})`
  return Screen
}
