import { AppWindow, PanelRight } from 'lucide-react'
import { useCallback } from 'react'
import { Button } from '../frame/controls/Button.tsx'
import { EmptyState } from '../frame/controls/EmptyState.tsx'
import { t } from '../frame/text/t.ts'
import { useBrowserDockStore } from './stores/useBrowserDockStore.ts'
import { extractBrowserToWindow, injectBrowserToMain } from './windowActions.ts'

/** The place in a panel that the window's one browser is laid over. */
export function BrowserDockSlot({ extracted }: { extracted: boolean }) {
  const register = useCallback((element: HTMLDivElement | null) => {
    useBrowserDockStore.getState().setSlotEl(element)
    return () => {
      // The browser may have moved to another slot by now.
      const { slotEl, setSlotEl } = useBrowserDockStore.getState()
      if (slotEl === element) setSlotEl(null)
    }
  }, [])
  if (!extracted)
    return (
      // The handle of a floating panel lies inside it, and the page would cover it.
      <div className="size-full in-data-overlay:ps-1">
        <div ref={register} className="size-full" />
      </div>
    )
  return (
    <EmptyState
      icon={AppWindow}
      title={t('The browser is open in its own window')}
      description={t('Bring it back to see it beside your threads.')}
    >
      <Button size="sm" onPress={injectBrowserToMain}>
        <PanelRight aria-hidden />
        {t('Bring back')}
      </Button>
      <Button size="sm" variant="secondary" onPress={extractBrowserToWindow}>
        <AppWindow aria-hidden />
        {t('Show window')}
      </Button>
    </EmptyState>
  )
}
