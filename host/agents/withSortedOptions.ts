import type { PermissionOption } from '@agentclientprotocol/sdk/unstable'
import type { SessionListener } from './agentSession.ts'

const ORDER: PermissionOption['kind'][] = ['allow_once', 'allow_always', 'reject_once', 'reject_always']

/**
 * Sorts the options of permission requests, so that their order is always the same. Users answer by number
 * and by habit, but Claude begins with No in one mode, and with Yes in another.
 */
export function withSortedOptions<Listener extends Pick<SessionListener, 'onPermission'>>(
  listener: Listener,
): Listener {
  return {
    ...listener,
    onPermission: (request, signal) =>
      listener.onPermission({ ...request, options: sortOptions(request.options) }, signal),
  }
}

/**
 * Sorts options by kind, from "allow once" to "always reject". Options of the same kind, such as the choices
 * of a question, keep the agent's order.
 */
export const sortOptions = (options: readonly PermissionOption[]): PermissionOption[] =>
  options.toSorted((one, other) => rank(one) - rank(other))

const rank = ({ kind }: PermissionOption) => (ORDER.includes(kind) ? ORDER.indexOf(kind) : ORDER.length)
