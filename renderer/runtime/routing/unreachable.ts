import { text } from '../ports.ts'

/** The call belongs to a host that this window cannot reach now. It must not run here instead. */
export function unreachableHostError(): Error {
  return new Error(text('remote.server.unreachable'))
}
