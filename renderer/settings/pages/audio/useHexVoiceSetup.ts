/*
 * Combines a polled setup with a model list that is fetched only when the engine can offer one.
 * The effect loads the list when models become available or when the session or language changes.
 * An action goes through act, which reads the setup and the list again afterwards, so the page
 * doesn't wait for the next poll. Errors are translated here and returned as values.
 */
import { useEffect, useState } from 'react'
import type { HexVoiceClient } from '../../../composer/voice/createHexVoiceClient.ts'
import { HexVoiceError } from '../../../composer/voice/hexVoiceError.ts'
import type { HexVoiceModel, HexVoiceSetup } from '../../../contracts/records/hosts/hexVoice.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import type { SetupErrors, SetupStep } from './describeHexVoiceSetup.ts'

const POLL_MS = 2000

/** Polls the state of the host's voice engine, lists its models, and runs one action on them at a time. */
export function useHexVoiceSetup(session: HexVoiceClient | undefined, language: string) {
  const {
    value: setup,
    error: pollError,
    change: changeSetup,
  } = useLoaded(session && 'setup', () => session!.setup(), { pollMs: POLL_MS })
  const [models, setModels] = useState<readonly HexVoiceModel[]>([])
  const [actionError, setActionError] = useState<SetupErrors['actionError']>()
  const [isActing, setActing] = useState(false)
  const hasModels = offersModels(setup)

  useEffect(() => {
    // The dependency is a boolean, so polls that return a new setup object don't fetch the list
    // again while the answer stays the same.
    if (!hasModels) return
    session?.list(language).then(
      (listed) => {
        setModels(listed)
        setActionError(undefined)
      },
      (error: unknown) => setActionError({ step: 'model', message: translateErrorMessage(error) }),
    )
  }, [session, language, hasModels])

  async function act(
    step: SetupStep,
    operation: (session: HexVoiceClient) => Promise<unknown>,
  ): Promise<void> {
    // A second action during a running one is dropped, not queued.
    if (!session || isActing) return
    setActing(true)
    setActionError(undefined)
    try {
      await operation(session)
      const next = await session.setup()
      changeSetup(next)
      // While a model is being prepared, the engine is still installed, so the old list stays. It
      // is emptied only when the engine is gone.
      if (offersModels(next)) setModels(await session.list(language))
      else if (next.engine.state !== 'installed') setModels([])
    } catch (error) {
      setActionError({ step, message: translateErrorMessage(error) })
    }
    setActing(false)
  }

  // Without a session, the obstacle is the missing connection, whatever the last poll returned.
  const obstacle = session ? pollError : new HexVoiceError('disconnected')
  const connectionError = obstacle === undefined ? undefined : translateErrorMessage(obstacle)
  // The promise can be discarded, because act catches the operation's errors and stores them.
  const run = (...args: Parameters<typeof act>) => void act(...args)
  return {
    setup,
    models,
    connectionError,
    actionError,
    isActing,
    busy: isActing || connectionError !== undefined,
    run,
  }
}

const offersModels = (setup: HexVoiceSetup | undefined) =>
  setup?.engine.state === 'installed' && setup.preparation?.phase !== 'preparing'
