import { raiseConnectionGeneration } from './connectionGeneration.ts'
import type { HostSocketEntry } from './hostEventSocketRegistry.ts'

/** What is done to reach a host. Its event socket, once there is one, reconnects by itself in any phase. */
export type HostPhase =
  /** Nothing: the socket sees to it, or only the user can help. */
  | { readonly name: 'resting' }
  /** Its description and rows are read, and its socket is opened. Whoever asks meanwhile waits for it. */
  | { readonly name: 'connecting'; readonly isForced: boolean; done: Promise<void> }
  /** That failed before there was a socket, and is tried again soon. */
  | { readonly name: 'waiting'; readonly timer: ReturnType<typeof setTimeout> }
  /** The host was removed, paired anew, or refuses this device. */
  | { readonly name: 'gone' }

const hosts = new Map<string, ConnectedHost>()

/**
 * All that this window has in memory about its connection to one host. It begins when somebody first asks for it, and
 * ends as a whole. The next pairing of the same host is another one, so whoever waits for an answer may hold on to it and
 * look at its phase afterwards.
 */
export class ConnectedHost {
  readonly key: string
  socket: HostSocketEntry | undefined
  /** Events flow now. */
  isLive = false
  /** By the `PerHost` that keeps it. */
  readonly kept = new Map<object, { value: unknown; end: () => void }>()
  #phase: HostPhase = { name: 'resting' }

  constructor(key: string) {
    this.key = key
  }

  get phase(): HostPhase {
    return this.#phase
  }

  enter(phase: HostPhase): void {
    if (this.#phase.name === 'gone') return
    if (this.#phase.name === 'waiting') clearTimeout(this.#phase.timer)
    this.#phase = phase
  }

  /** Whatever runs for the host stops at its next step, and everything that was kept about its connection goes. */
  dispose(): void {
    this.enter({ name: 'gone' })
    const { socket } = this
    // First, since a socket that is nobody's opens no other.
    this.socket = undefined
    socket?.dispose()
    for (const [keeper, { end }] of this.kept) {
      this.kept.delete(keeper)
      end()
    }
    if (hosts.get(this.key) === this) hosts.delete(this.key)
    raiseConnectionGeneration(this.key)
  }
}

/** `key`: its connection key. */
export function connectedHost(key: string): ConnectedHost {
  const host = hosts.get(key) ?? new ConnectedHost(key)
  hosts.set(key, host)
  return host
}

/** None where nothing was kept about the host since it went. */
export function findConnectedHost(key: string): ConnectedHost | undefined {
  return hosts.get(key)
}

/** When a host is removed, paired anew, or refuses this device. */
export function disposeConnectedHost(key: string): void {
  hosts.get(key)?.dispose()
}

/** What a module keeps about each host, by connection key. It goes with the host: nobody needs to clear it. */
export class PerHost<Value> {
  readonly #end: ((value: Value, key: string) => void) | undefined

  /** `end`: for what has to be stopped or given back. */
  constructor(end?: (value: Value, key: string) => void) {
    this.#end = end
  }

  get(key: string): Value | undefined {
    return hosts.get(key)?.kept.get(this)?.value as Value | undefined
  }

  set(key: string, value: Value): void {
    // Called as a member, functions of the browser such as `clearInterval` refuse to run.
    const end = this.#end
    connectedHost(key).kept.set(this, { value, end: () => end?.(value, key) })
  }

  getOrMake(key: string, make: () => Value): Value {
    const { kept } = connectedHost(key)
    if (!kept.has(this)) this.set(key, make())
    return kept.get(this)!.value as Value
  }

  /** Before the host itself goes. False where there was nothing. */
  end(key: string): boolean {
    const host = hosts.get(key)
    const entry = host?.kept.get(this)
    host?.kept.delete(this)
    entry?.end()
    return entry !== undefined
  }

  entries(): [key: string, value: Value][] {
    return [...hosts].flatMap(([key, { kept }]) => {
      const entry = kept.get(this)
      return entry ? [[key, entry.value as Value]] : []
    })
  }
}
