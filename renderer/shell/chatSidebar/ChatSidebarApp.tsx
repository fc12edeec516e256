import { useEffect } from 'react'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { AppProvider } from '../../frame/provider/AppProvider.tsx'
import { useAppHydration } from '../../state/hydration/useAppHydration.ts'
import { wireMainWindow } from '../windows/wiring.ts'
import { ChatSidebarView } from './ChatSidebarView.tsx'

/** The root component of the page in a browser's side panel. */
export function ChatSidebarApp() {
  const { initialLoading } = useAppHydration()
  useEffect(() => (initialLoading ? undefined : wireMainWindow()), [initialLoading])
  return (
    <AppProvider contentReady={!initialLoading}>
      {initialLoading ? (
        <div className="grid h-dvh place-items-center">
          <PixelLoader size="lg" />
        </div>
      ) : (
        <ChatSidebarView />
      )}
    </AppProvider>
  )
}
