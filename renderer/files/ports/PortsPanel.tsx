import { Suspense, useState } from 'react'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'

const LocalPortsView = createDeferredComponent(
  async () => (await import('./LocalPortsView.tsx')).LocalPortsView,
)
const PairedPortsView = createDeferredComponent(
  async () => (await import('./PairedPortsView.tsx')).PairedPortsView,
)

/** Shows the ports that are in use on this machine or, if the app runs in a browser, on its host. */
export function PortsPanel() {
  const [View] = useState(() => (hasClientCapability('nativeShell') ? LocalPortsView : PairedPortsView))
  return (
    <Suspense fallback={<CenteredLoader size="md" />}>
      <View />
    </Suspense>
  )
}
