import { text } from './ports.ts'

/** The host of this window does not have that function. The message is for the user. */
export class HostCallUnavailableError extends Error {
  override name = 'HostCallUnavailableError'
  readonly code = 'host_call_unavailable'
  readonly member: string

  constructor(member: string) {
    super(text('9RrHh7'))
    this.member = member
  }
}
