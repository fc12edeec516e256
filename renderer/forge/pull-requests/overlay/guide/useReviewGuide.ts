import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ProcedurePayload } from '../../../../contracts/procedures/catalogue.ts'
import type { PrReviewGuideRecord } from '../../../../contracts/records/git/reviewGuide.ts'
import { translateErrorMessage } from '../../../../frame/text/describeError.ts'
import { callHost } from '../../../../runtime/bridge.ts'

export type PrReviewGuideInput = ProcedurePayload<'forgeGetPrReviewGuide'>
export type GuideWriter = Omit<ProcedurePayload<'forgeWritePrReviewGuide'>, keyof PrReviewGuideInput>

const POLL_MS = 5000

/**
 * Reads the review guide that is stored on the host. Polls while an agent is writing it, for this client or
 * another one.
 */
export function useReviewGuide(
  input: PrReviewGuideInput,
  { disabled, readOnly }: { disabled: boolean; readOnly: boolean },
) {
  const [record, setRecord] = useState<PrReviewGuideRecord>()
  const [error, setError] = useState('')
  const [isBusy, setBusy] = useState(true)
  /** The number of the last request. Answers to earlier ones are ignored. */
  const last = useRef(0)
  const isAsking = useRef(false)
  useEffect(() => () => void (last.current = -1), [])

  function ask(request: () => Promise<PrReviewGuideRecord>): Promise<boolean> {
    const own = ++last.current
    isAsking.current = true
    const ifCurrent = (show: () => void): boolean => {
      if (last.current !== own) return false
      isAsking.current = false
      show()
      setBusy(false)
      return true
    }
    return request().then(
      (answer) =>
        ifCurrent(() => {
          setRecord(answer)
          setError('')
        }),
      (failure: unknown) => {
        ifCurrent(() => setError(translateErrorMessage(failure)))
        return false
      },
    )
  }
  const read = () => ask(() => callHost('forgeGetPrReviewGuide', input))
  const readNow = useEffectEvent(() => void read())

  useEffect(() => {
    if (!disabled) readNow()
  }, [disabled])
  const isWriting = record?.status === 'generating'
  useEffect(() => {
    if (!isWriting || disabled || readOnly) return undefined
    // Skip a poll while a request is running. With a slow forge, each answer would otherwise be ignored,
    // because a newer request has already been sent.
    const timer = setInterval(() => !isAsking.current && readNow(), POLL_MS)
    return () => clearInterval(timer)
  }, [isWriting, disabled, readOnly])

  return {
    record,
    error,
    isBusy,
    isWriting,
    retry: () => void read(),
    /** Returns true once the host has started an agent that writes the guide. */
    async generate(writer: GuideWriter): Promise<boolean> {
      if (readOnly || disabled || isBusy || isWriting) return false
      setBusy(true)
      setError('')
      return ask(() => callHost('forgeWritePrReviewGuide', { ...input, ...writer }))
    },
  }
}
