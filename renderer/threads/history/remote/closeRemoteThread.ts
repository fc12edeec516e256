import { remoteServers } from '../../../remote/servers/state.ts'

/** Raised by every open and close: only the newest open may show anything. */
let openToken = 0

export function closeRemoteThread(): void {
  openToken++
  remoteServers.setState({ openThread: null })
}

/** Answers whether nothing was opened or closed since. */
export function beginOpeningRemoteThread(): () => boolean {
  const token = ++openToken
  return () => openToken === token
}
