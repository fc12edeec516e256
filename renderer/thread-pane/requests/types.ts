import type { RuntimeRequestPayload } from '../../contracts/records/threads/runtimeEvent.ts'

export type RequestOption = NonNullable<RuntimeRequestPayload['options']>[number]

export type RequestOutcome = 'accepted' | 'declined' | 'answered' | 'cancelled'

export type RequestResolution = {
  requestId: string
  /** Every answer uses this method, whatever kind of request it is for. */
  method: 'requestPermission'
  response: unknown
  analytics: { outcome: RequestOutcome; requestType: string }
}

/** Props that all request forms share. */
export type RequestFormProps = {
  threadId: string
  requestId: string
  isDisabled: boolean
  /** Whether the answer from this form is being sent. */
  isPending: boolean
  onSubmit: (response: unknown, outcome: RequestOutcome) => void
}
