import { DeviceStreamProvider } from '../kit/DeviceStreamProvider.tsx'
import { DeviceLiveScreen, type DeviceLiveScreenProps } from './DeviceLiveScreen.tsx'
import type { DevicePreviewState } from './holdDevicePreview.ts'

/** Shows the live video of a device's screen, on which the user can tap and type if they have control. */
export function DeviceLivePreview({
  state: { preview, baseUrl, transport },
  ...screen
}: DeviceLiveScreenProps & { state: DevicePreviewState }) {
  return (
    <DeviceStreamProvider
      key={`${preview.sessionId}:${preview.id}`}
      platform={preview.platform}
      baseUrl={baseUrl}
      device={preview.clientDeviceId}
      transport={transport}
      inputEnabled={preview.access === 'control'}
    >
      <DeviceLiveScreen {...screen} />
    </DeviceStreamProvider>
  )
}
