import { AppWindow, PanelRight } from 'lucide-react'
import { useCallback } from 'react'
import { Button } from '../frame/controls/Button.tsx'
import { EmptyState } from '../frame/controls/EmptyState.tsx'
import { t } from '../frame/text/t.ts'
import { useBrowserDockStore } from './stores/useBrowserDockStore.ts'
import { extractBrowserToWindow, injectBrowserToMain } from './windowActions.ts'

/**
 * Marks where a panel shows the browser. The window has only one browser, which is positioned over this
 * element.
 */
export function BrowserDockSlot({ extracted }: { extracted: boolean }) {
  const register = useCallback((element: HTMLDivElement | null) => {
    useBrowserDockStore.getState().setSlotEl(element)
    return () => {
      // Another panel may already show the browser by now. Don't remove that panel's element from the store.
      const { slotEl, setSlotEl } = useBrowserDockStore.getState()
      if (slotEl === element) setSlotEl(null)
    }
  }, [])
  if (!extracted)
    return (
      // Leave space for the resize handle of a floating panel, because the browser would cover it.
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
