import { remoteServers } from '../../../remote/servers/state.ts'

/** Incremented by every open and close, so that only the newest open takes effect. */
let openToken = 0

export function closeRemoteThread(): void {
  openToken++
  remoteServers.setState({ openThread: null })
}

/** Returns a function that checks whether no other thread was opened or closed since this call. */
export function beginOpeningRemoteThread(): () => boolean {
  const token = ++openToken
  return () => openToken === token
}
