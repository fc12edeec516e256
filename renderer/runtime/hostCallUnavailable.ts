import { t } from '../frame/text/t.ts'

/** Thrown if the host of this window lacks a function. The message is shown to the user. */
export class HostCallUnavailableError extends Error {
  override name = 'HostCallUnavailableError'
  readonly code = 'host_call_unavailable'
  readonly member: string

  constructor(member: string) {
    super(t("This isn't available in this window."))
    this.member = member
  }
}
