/*
 * Turns the loaded setup, the model list and the chosen model's ID into one state object, and that
 * state into short lines of text for the settings page. describeHexVoiceSetup derives the flags
 * once; statusLine, engineLine and modelLine then read them together with the errors. In those
 * three, the first check that matches returns, so the order of the checks decides which message
 * wins. statusLine passes some cases on to the other two, so a change in their texts shows there
 * too.
 */
import { HexVoiceError } from '../../../composer/voice/hexVoiceError.ts'
import type {
  HexVoiceErrorCode,
  HexVoiceModel,
  HexVoiceSetup,
} from '../../../contracts/records/hosts/hexVoice.ts'
import { t } from '../../../frame/text/t.ts'

export type SetupStep = 'engine' | 'model'
export type SetupLine = { text: string; tone?: 'danger' | 'success' }
export type SetupErrors = {
  connectionError: string | undefined
  actionError: { step: SetupStep; message: string } | undefined
}
export type HexVoiceState = ReturnType<typeof describeHexVoiceSetup>

export function describeHexVoiceSetup(
  setup: HexVoiceSetup | undefined,
  models: readonly HexVoiceModel[],
  modelId: string,
) {
  // Until the setup has loaded, the empty object leaves all three undefined, and every flag below
  // comes out false.
  const { engine, preparation, platform } = setup ?? {}
  const engineInstalled = engine?.state === 'installed'
  const preparing = preparation?.phase === 'preparing'
  const selected = models.find(({ id }) => id === modelId)
  // A model is ready only if it is both installed and verified and nothing is being prepared, not
  // even another model. An update is offered only for a managed engine with a known version. The
  // versions are compared for inequality, not for order.
  return {
    engine,
    preparation,
    platform,
    installing: engine?.state === 'installing',
    engineInstalled,
    preparing,
    selected,
    ready: engineInstalled && !preparing && selected !== undefined && selected.installed && selected.verified,
    updateAvailable:
      engineInstalled &&
      engine.source === 'managed' &&
      engine.version !== null &&
      engine.version !== engine.availableVersion,
    preparingName: models.find(({ id }) => id === preparation?.model)?.name ?? preparation?.model ?? '',
  }
}

/** Describes the state of the voice engine and its model in one line. */
export function statusLine(state: HexVoiceState, errors: SetupErrors): SetupLine {
  // The connection error comes before an error from the user's last action.
  const failure = errors.connectionError ?? errors.actionError?.message
  if (failure) return { text: failure, tone: 'danger' }
  if (state.installing) return installingLine(state)
  // Readiness is checked before the error codes, so a failed preparation doesn't hide a chosen
  // model that works.
  if (state.preparing || state.ready) return modelLine(state, errors)
  const code = state.engine?.error ?? preparationError(state)
  if (code) return errorLine(code)
  if (state.engine?.state === 'unsupported') return engineLine(state, errors)
  return {
    text: state.engineInstalled
      ? t('The engine is installed. Choose a model for it.')
      : t('Turns speech into text on the host.'),
  }
}

export function engineLine(state: HexVoiceState, { connectionError, actionError }: SetupErrors): SetupLine {
  const { engine } = state
  if (!engine) return { text: connectionError ? '' : t('Checking…') }
  // An error from the model step is left to modelLine, so each message appears beside the step
  // that caused it.
  if (actionError?.step === 'engine') return { text: actionError.message, tone: 'danger' }
  if (state.installing) return installingLine(state)
  // This must come before the general error check. Otherwise an incompatible Linux host would get
  // the plain error message and not the advice to use the built-in model.
  if (engine.state === 'unsupported') {
    const isTooOld = state.platform === 'linux' && engine.error === 'incompatible'
    return {
      text: isTooOld
        ? t("The engine doesn't run on this host's Linux. Use the built-in model.")
        : t('This host has no voice engine. Use the built-in model.'),
    }
  }
  if (engine.error) return errorLine(engine.error)
  if (!state.engineInstalled) return { text: t('Not installed.') }
  if (engine.source === 'external') return { text: t('Installed outside this app.') }
  const { version, availableVersion } = engine
  if (!version) return { text: t('Installed.') }
  return {
    text: state.updateAvailable
      ? t('Version {version} is installed; {availableVersion} is available.', { version, availableVersion })
      : t('Version {version} is installed.', { version }),
  }
}

export function modelLine(state: HexVoiceState, { actionError }: SetupErrors): SetupLine {
  const { selected, preparingName } = state
  if (!state.engineInstalled) return { text: t('Install the engine first.') }
  if (actionError?.step === 'model') return { text: actionError.message, tone: 'danger' }
  if (state.preparing)
    return withPercent(t('Preparing {preparingName}…', { preparingName }), state.preparation?.progress)
  const code = preparationError(state)
  // The error can remain from preparing another model, so it is skipped when the chosen one is
  // ready.
  if (code && !state.ready) return errorLine(code)
  if (!selected) return { text: t('Choose a model.') }
  if (state.ready) return { text: t('{name} is ready.', { name: selected.name }), tone: 'success' }
  // What remains is a chosen model that isn't ready, with no preparation running or failed.
  return {
    text: t('A speech model for these languages: {languages}', { languages: selected.languages.join(', ') }),
  }
}

/**
 * Rounds up in units of a million bytes: 1 byte gives 1, 1,500,000 bytes give 2, and a missing
 * size gives 0.
 */
export const megabytes = (bytes: number | null | undefined): number => Math.ceil((bytes ?? 0) / 1_000_000)

const preparationError = ({ preparation }: HexVoiceState) =>
  preparation?.phase === 'error' ? preparation.error : undefined
/**
 * The error is created only to get the message for its code; it isn't thrown.
 */
const errorLine = (code: HexVoiceErrorCode): SetupLine => ({
  text: new HexVoiceError(code).message,
  tone: 'danger',
})
const installingLine = ({ engine }: HexVoiceState) =>
  withPercent(t('Installing the engine…'), engine?.progress)
/**
 * Only an undefined progress omits the number: 0 gives "0%", and 41.6 gives "42%".
 */
const withPercent = (text: string, progress: number | undefined): SetupLine => ({
  text: progress === undefined ? text : `${text} ${Math.round(progress)}%`,
})
