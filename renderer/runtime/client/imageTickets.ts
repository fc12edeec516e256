import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { RemoteRequestError } from './errors.ts'

const maxTickets = 64
/** A ticket that ends this soon might not last until the image has loaded. */
const spareMs = 5_000

/** Short-lived tickets for image URLs, which a page can't send a token with. */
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

  /** The ticket at hand. Without one it is asked for in the background, and the caller comes back later. */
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
