/** Caches answers by their ETag, so that the host doesn't have to send unchanged ones again. */
export class EntityTags {
  readonly #answers = new Map<string, { tag: string; value: unknown }>()

  get(path: string): { tag: string; value: unknown } | undefined {
    return this.#answers.get(path)
  }

  remember(path: string, tag: string, value: unknown): void {
    this.#answers.delete(path)
    this.#answers.set(path, { tag, value })
    const [oldest] = this.#answers.keys()
    if (this.#answers.size > 32 && oldest !== undefined) this.#answers.delete(oldest)
  }
}
