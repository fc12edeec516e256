/**
 * The host on which a shell was started. Owners are compared by identity; `shellOwnerFor` returns the same
 * object for the same host.
 */
export interface ShellOwner {
  readonly kind: 'paired' | 'managed-loopback'
  readonly desktopId: string
}

/** Remembers where shells run, since their ids, unlike those of threads, don't contain the host. */
export class ShellOwnerRegistry<Owner = ShellOwner> {
  readonly #records = new Map<string, { owner: Owner }>()

  owner(shellId: string): Owner | undefined {
    return this.#records.get(shellId)?.owner
  }

  /**
   * Records which host runs the shell before asking that host to start it, so that a request to close the
   * shell while it starts reaches the same host.
   */
  async start<Result>(shellId: string, owner: Owner, start: () => Promise<Result>): Promise<Result> {
    const record = { owner }
    this.#records.set(shellId, record)
    try {
      return await start()
    } catch (error) {
      this.#drop(shellId, record)
      throw error
    }
  }

  /** Records which host runs a shell that was started before a reload or by another window. */
  adopt(shellId: string, owner: Owner): void {
    if (!this.#records.has(shellId)) this.#records.set(shellId, { owner })
  }

  async close<Result>(
    shellId: string,
    close: (owner: Owner) => Promise<Result>,
  ): Promise<{ routed: false } | { routed: true; result: Result }> {
    const record = this.#records.get(shellId)
    if (!record) return { routed: false }
    const result = await close(record.owner)
    this.#drop(shellId, record)
    return { routed: true, result }
  }

  release(shellId: string): void {
    this.#records.delete(shellId)
  }

  releaseOwnedBy(owner: Owner): void {
    for (const [shellId, record] of this.#records) if (record.owner === owner) this.#records.delete(shellId)
  }

  clear(): void {
    this.#records.clear()
  }

  /** Removes the record of a shell, unless a newer start with the same id has replaced it. */
  #drop(shellId: string, record: { owner: Owner }): void {
    if (this.#records.get(shellId) === record) this.#records.delete(shellId)
  }
}

export const shellOwners = new ShellOwnerRegistry()

const owners = new Map<string, ShellOwner>()

export function shellOwnerFor(kind: ShellOwner['kind'], desktopId: string): ShellOwner {
  const key = `${kind}:${desktopId}`
  const owner = owners.get(key) ?? { kind, desktopId }
  owners.set(key, owner)
  return owner
}

/** Returns the paired host that runs a shell, or undefined for shells of this window's own host. */
export function shellOwnerOf(shellId: string): string | undefined {
  const owner = shellOwners.owner(shellId)
  return owner?.kind === 'paired' ? owner.desktopId : undefined
}

/** Forgets the shells of a host that is removed from this window, so that no more calls are sent there. */
export function releaseShellsOfHost(desktopId: string): void {
  shellOwners.releaseOwnedBy(shellOwnerFor('paired', desktopId))
}
