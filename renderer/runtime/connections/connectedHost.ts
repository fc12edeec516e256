import { raiseConnectionGeneration } from './connectionGeneration.ts'
import type { HostSocketEntry } from './hostEventSocketRegistry.ts'

/**
 * What this window is doing to reach the host. An event socket that was opened once reconnects by itself,
 * whatever the phase.
 */
export type HostPhase =
  /** Nothing to do: the event socket handles reconnects, or only the user can help. */
  | { readonly name: 'resting' }
  /**
   * Reading the host's description, projects and threads, and opening its socket. Concurrent callers await
   * `done`.
   */
  | { readonly name: 'connecting'; readonly isForced: boolean; done: Promise<void> }
  /** Connecting failed before there was a socket; a retry is scheduled. */
  | { readonly name: 'waiting'; readonly timer: ReturnType<typeof setTimeout> }
  /** The host was removed, paired anew, or refuses this device. */
  | { readonly name: 'gone' }

const hosts = new Map<string, ConnectedHost>()

/**
 * All state that this window keeps in memory about its connection to one host. Created on first use and
 * disposed as a whole. Pairing the same host again creates a new object, so async code can hold on to this
 * one and check its phase after an `await`.
 */
export class ConnectedHost {
  readonly key: string
  socket: HostSocketEntry | undefined
  /** Whether events are arriving. */
  isLive = false
  /** The values that `PerHost` maps store for this host, keyed by the map. */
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

  /** Stops all work for the host at its next step, and drops everything that `PerHost` maps store for it. */
  dispose(): void {
    this.enter({ name: 'gone' })
    const { socket } = this
    // Clear the field before disposing the socket, which opens a replacement for as long as it is registered
    // here.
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

/** Returns the host with this connection key, creating it if necessary. */
export function connectedHost(key: string): ConnectedHost {
  const host = hosts.get(key) ?? new ConnectedHost(key)
  hosts.set(key, host)
  return host
}

/**
 * Returns the host with this connection key. Undefined if nothing was stored about it since it was disposed.
 */
export function findConnectedHost(key: string): ConnectedHost | undefined {
  return hosts.get(key)
}

/**
 * Drops everything that this window keeps about its connection to a host. Call when the host is removed,
 * paired again, or refuses this device.
 */
export function disposeConnectedHost(key: string): void {
  hosts.get(key)?.dispose()
}

/** A map by connection key whose entries are removed when their host is disposed. */
export class PerHost<Value> {
  readonly #end: ((value: Value, key: string) => void) | undefined

  /** `end` cleans up a removed value, such as a timer or an object URL. */
  constructor(end?: (value: Value, key: string) => void) {
    this.#end = end
  }

  get(key: string): Value | undefined {
    return hosts.get(key)?.kept.get(this)?.value as Value | undefined
  }

  set(key: string, value: Value): void {
    // Copy the callback to a variable: browser functions such as `clearInterval` throw when called as a
    // method.
    const end = this.#end
    connectedHost(key).kept.set(this, { value, end: () => end?.(value, key) })
  }

  getOrMake(key: string, make: () => Value): Value {
    const { kept } = connectedHost(key)
    if (!kept.has(this)) this.set(key, make())
    return kept.get(this)!.value as Value
  }

  /** Removes a host's value from this map, but keeps the host. Returns false if there was none. */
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
