import { NotBuiltError } from '../contracts/notBuilt.ts'

/** Limits the page in a browser's side panel to the hosts that its extension vouches for. */
export function installTransportPolicy(): void {
  throw new NotBuiltError("chat in a browser's side panel")
}
