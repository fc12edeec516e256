import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { RemoteRequestError } from './errors.ts'

const maxTickets = 64
/** A ticket that expires sooner than this might not last until the image is loaded. */
const spareMs = 5_000

/** Caches short-lived tickets for image URLs, since a page can't send a token when it loads an image. */
export class ImageTickets {
  readonly #lifetimeMs: number
  readonly #mint: (path: string) => Promise<string>
  readonly #tickets = new Map<string, { ticket: string; expiresAtMs: number }>()
  readonly #running = new Set<string>()
  #unsupported = false

  constructor(lifetimeMs: number, mint: (path: string) => Promise<string>) {
    this.#lifetimeMs = lifetimeMs
    this.#mint = mint
  }

  /**
   * Returns the cached ticket. If there is none, requests one in the background; the caller has to ask again
   * later.
   */
  find(key: string, path: string): string | undefined {
    const held = this.#tickets.get(key)
    if (held && held.expiresAtMs - Date.now() > spareMs) return held.ticket
    if (!this.#unsupported && !this.#running.has(key)) ignoreFailure(this.#renew(key, path))
    return undefined
  }

  async #renew(key: string, path: string): Promise<void> {
    this.#running.add(key)
    try {
      const ticket = await this.#mint(path)
      for (const oldest of this.#tickets.keys()) {
        if (this.#tickets.size < maxTickets) break
        this.#tickets.delete(oldest)
      }
      this.#tickets.set(key, { ticket, expiresAtMs: Date.now() + this.#lifetimeMs })
    } catch (error) {
      if (error instanceof RemoteRequestError && error.status === 404) this.#unsupported = true
    } finally {
      this.#running.delete(key)
    }
  }
}
