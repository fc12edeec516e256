import { t } from '../frame/text/t.ts'

/** The host of this window does not have that function. The message is for the user. */
export class HostCallUnavailableError extends Error {
  override name = 'HostCallUnavailableError'
  readonly code = 'host_call_unavailable'
  readonly member: string

  constructor(member: string) {
    super(t("This isn't available in this window."))
    this.member = member
  }
}
