import { useEffect, useState } from 'react'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { ASK_AGAIN_MS, isPageServed } from './pageServer.ts'

/** Shown while a screen's code is loading. Says so if the host that serves the code is offline. */
export function ScreenLoader() {
  const [isHostAway, setIsHostAway] = useState(false)
  useEffect(() => {
    if (!isBrowserHost()) return
    const ask = () => void isPageServed().then((isServed) => setIsHostAway(!isServed))
    const timer = setInterval(ask, ASK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [])
  return <CenteredLoader>{isHostAway && t("The host can't be reached.")}</CenteredLoader>
}
