/*
 * Turns an error code of the voice engine into an error with a message for the user, and keeps the
 * code so that callers can tell the cases apart.
 */
import type { HexVoiceErrorCode } from '../../contracts/records/hosts/hexVoice.ts'
import { type Message, msg, t } from '../../frame/text/t.ts'

/**
 * The Record type requires a message for each code, so a new code doesn't compile until it has one
 * here.
 */
const MESSAGES: Record<HexVoiceErrorCode, Message> = {
  unavailable: msg("Voice transcription isn't available."),
  busy: msg('The voice engine is busy. Try again in a moment.'),
  invalid_request: msg('The recording is empty or too long.'),
  not_ready: msg("The voice engine or its model isn't ready."),
  failed: msg('The transcription failed.'),
  cancelled: msg('The transcription was cancelled.'),
  timeout: msg('The voice engine took too long.'),
  disconnected: msg('The connection to the host was lost.'),
  incompatible: msg("The host's voice engine isn't compatible with this client."),
  unsupported: msg('This host has no voice engine. Choose the built-in model in the audio settings.'),
  download_failed: msg('The download failed.'),
  integrity: msg('A downloaded file failed its integrity check.'),
  permission_denied: msg('Permission was denied.'),
}

export class HexVoiceError extends Error {
  override name = 'HexVoiceError'
  readonly code: HexVoiceErrorCode

  constructor(code: HexVoiceErrorCode) {
    // The text is translated when the error is created, not when it is shown.
    super(t(MESSAGES[code]))
    this.code = code
  }
}
