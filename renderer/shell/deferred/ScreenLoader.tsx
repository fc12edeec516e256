import { useEffect, useState } from 'react'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { ASK_AGAIN_MS, isPageServed } from './pageServer.ts'

/** Stands in for a screen whose code is on its way, and says so while the host that has it is away. */
export function ScreenLoader() {
  const [isHostAway, setIsHostAway] = useState(false)
  useEffect(() => {
    if (!isBrowserHost()) return
    const ask = () => void isPageServed().then((isServed) => setIsHostAway(!isServed))
    const timer = setInterval(ask, ASK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [])
  return <CenteredLoader>{isHostAway && t('The host is out of reach.')}</CenteredLoader>
}
