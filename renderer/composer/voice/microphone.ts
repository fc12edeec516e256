/*
 * Opens and closes the microphone for the voice features, and turns the browser's errors into
 * messages that tell the user what to do. Errors are told apart by name. A refusal gets different
 * advice depending on where the client runs, because the permission is granted in a different
 * place.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { showSubjectFailure } from '../../frame/toast/subjectFailure.ts'
import { callHost, isMacPlatform, isWindowsPlatform } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'

export function openMicrophone(): Promise<MediaStream> {
  const { microphoneDeviceId } = useSharedSettingsStore.getState().audio
  // With 'exact', the browser rejects the request if the chosen device is missing, instead of
  // silently using another one. Without a chosen device, the constraint is left out and the
  // browser picks.
  return navigator.mediaDevices.getUserMedia({
    audio: {
      echoCancellation: true,
      noiseSuppression: true,
      autoGainControl: true,
      ...(microphoneDeviceId && { deviceId: { exact: microphoneDeviceId } }),
    },
  })
}

export function stopTracks(stream: MediaStream | undefined): void {
  // Stopping a track this way doesn't fire its 'ended' event, so listeners for that event only
  // hear of ends from outside.
  for (const track of stream?.getTracks() ?? []) track.stop()
}

const isNamed = (error: unknown, ...names: string[]) =>
  isRecord(error) && names.some((name) => name === error.name)
const isMicrophonePermissionError = (error: unknown) => isNamed(error, 'NotAllowedError', 'SecurityError')

export function microphoneErrorMessage(error: unknown): string {
  if (isMicrophonePermissionError(error)) return t('Access to the microphone was denied.')
  // The browser provides no message for this error, so use our own.
  if (isNamed(error, 'OverconstrainedError'))
    return t("The microphone selected in the settings isn't connected.")
  return isNamed(error, 'NotFoundError', 'DevicesNotFoundError')
    ? t('No microphone was found.')
    : translateErrorMessage(error)
}

/** The key of the microphone's error messages, so that a new one replaces the last. */
export const MICROPHONE = 'microphone'

export function showMicrophoneError(error: unknown): void {
  const isRefused = isMicrophonePermissionError(error)
  // This check comes before the platform check, because a remote page on a Mac or Windows computer
  // meets both conditions and needs the advice about the site.
  if (isRefused && isRemoteHttpWebsocketTransport()) {
    showSubjectFailure(MICROPHONE, microphoneErrorMessage(error), {
      description: t("Allow the microphone in this page's site settings."),
    })
  } else if (isRefused && (isMacPlatform() || isWindowsPlatform())) {
    showSubjectFailure(MICROPHONE, t('Access to the microphone is blocked'), {
      description: t("Allow it in the system's privacy settings."),
      actionProps: {
        children: t('Open settings'),
        onPress: () => ignoreFailure(callHost('openMicrophoneSettings')),
      },
      timeout: 0,
    })
  } else {
    // Also handles a refusal on other platforms, where there is no settings page to offer.
    showSubjectFailure(MICROPHONE, microphoneErrorMessage(error))
  }
}
