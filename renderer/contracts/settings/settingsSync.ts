import { parseSharedSettings } from './parseSharedSettings.ts'
import type { SettingsHost } from './ports.ts'
import { rebaseChange } from './rebaseChange.ts'
import { settingsWrite } from './settingsWrite.ts'
import { DEFAULT_SHARED_SETTINGS, SHARED_SETTINGS_KEYS, type SharedSettings } from './sharedSettings.ts'

/** Returns the settings that change, given the current ones. */
export type SettingsChange = (settings: SharedSettings) => Partial<SharedSettings>

export interface FlushOptions {
  /**
   * If true, the promise rejects when the host refuses a change, and the caller must undo the change.
   * Otherwise a refused change is undone automatically.
   */
  requireSuccess?: boolean
}

export interface LocalSettings {
  read: () => SharedSettings
  /**
   * Called with the settings that have changed. `hydrated` is true once the host's document has been read.
   */
  write: (change: Partial<SharedSettings>, hydrated: boolean) => void
}

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000

/**
 * Syncs the settings of this window with the document of its host. Only writes settings that were changed in
 * this window, because other clients write their own changes. Writes nothing before it has read the host's
 * document, and then applies the changes made until then on top of it.
 */
export class SettingsSync {
  #local: LocalSettings
  #host: () => SettingsHost | undefined
  /**
   * The settings that the host has stored, as far as this window knows. Wherever the window's own settings
   * differ from these, the change still has to be written to the host.
   */
  #saved = DEFAULT_SHARED_SETTINGS
  #hydrated = false
  #noteHydration = () => {}
  #hydration = new Promise<void>((resolve) => (this.#noteHydration = resolve))
  #earlyChanges: SettingsChange[] = []
  #waiting: { resolve: () => void; reject: (reason: unknown) => void }[] = []
  #reading: Promise<void> | undefined
  #writing: { settings: SharedSettings; done: Promise<void> } | undefined
  /**
   * Incremented when the host's settings may have changed. If this happens while they are being read, the
   * answer may be outdated, so they are read again.
   */
  #revision = 0
  #retryMs = FIRST_RETRY_MS
  #retry: ReturnType<typeof setTimeout> | undefined

  constructor(local: LocalSettings, host: () => SettingsHost | undefined) {
    this.#local = local
    this.#host = host
  }

  /** Reads the host's document now, and again whenever the host reports a change. */
  start(): Promise<void> {
    this.#host()?.onSharedSettingsChanged?.(() => {
      this.#revision++
      void this.#read()
    })
    return this.#read()
  }

  /** Never rejects, because a failed read is retried until it succeeds. */
  whenHydrated(): Promise<void> {
    return this.#tryHydrating().catch(() => this.#hydration)
  }

  /** Reads the host's settings. Rejects if that fails, and the next call tries again. */
  #tryHydrating(): Promise<void> {
    if (this.#hydrated) return Promise.resolve()
    return new Promise((resolve, reject) => {
      this.#waiting.push({ resolve, reject })
      if (this.#host()) void this.#read()
    })
  }

  change(change: SettingsChange): void {
    if (!this.#hydrated) this.#earlyChanges.push(change)
    this.#apply(change(this.#local.read()))
  }

  /** Applies settings that the host has already stored. They aren't written back to it. */
  applyHostValues(values: Partial<SharedSettings>): void {
    if (!this.#hydrated) this.#earlyChanges.push(() => values)
    this.#revision++
    this.#saved = { ...this.#saved, ...values }
    this.#apply(values)
  }

  async flush({ requireSuccess = false }: FlushOptions = {}): Promise<void> {
    try {
      await this.#tryHydrating()
      await this.#writeUnsaved(requireSuccess)
    } catch (error) {
      if (requireSuccess) throw error
    }
  }

  async #writeUnsaved(requireSuccess: boolean): Promise<void> {
    for (;;) {
      const settings = this.#local.read()
      if (!this.#writing) {
        return sameSettings(settings, this.#saved) ? undefined : this.#write(settings, requireSuccess)
      }
      // If a write with the same settings is already in progress, its result also counts for this call.
      if (sameSettings(settings, this.#writing.settings)) return this.#writing.done
      await this.#writing.done.catch(() => undefined)
    }
  }

  #write(settings: SharedSettings, requireSuccess: boolean): Promise<void> {
    this.#revision++
    const change = pickSettings(settings, (key) => !sameValue(settings[key], this.#saved[key]))
    const done = Promise.resolve(settingsWrite(change, this.#saved))
      .then((written) => this.#requireHost().setSharedSettings(written))
      .then(
        () => {
          this.#writing = undefined
          this.#saved = { ...this.#saved, ...pickSettings(settings, (key) => key in change) }
        },
        (error: unknown) => {
          this.#writing = undefined
          if (!requireSuccess) {
            this.#undo(settings)
            this.#host()?.reportRefusal?.(error)
          }
          throw error
        },
      )
    this.#writing = { settings, done }
    return done
  }

  /**
   * Throws if there is no host, so that the defaults aren't mistaken for the settings that a host has stored.
   */
  #requireHost(): SettingsHost {
    const host = this.#host()
    if (!host) throw new Error('This window has no host that keeps its settings.')
    return host
  }

  /** Undoes a refused change, except for what was changed again while the write was in progress. */
  #undo(refused: SharedSettings): void {
    const current = this.#local.read()
    const changed = SHARED_SETTINGS_KEYS.filter((key) => !sameValue(refused[key], this.#saved[key]))
    this.#apply(
      Object.fromEntries(
        changed.map((key) => [key, undoChange(current[key], refused[key], this.#saved[key])]),
      ),
    )
  }

  #read(): Promise<void> {
    this.#reading ??= this.#readDocument()
    return this.#reading
  }

  async #readDocument(): Promise<void> {
    clearTimeout(this.#retry)
    try {
      let revision: number
      let document: unknown
      do {
        await this.#writing?.done.catch(() => undefined)
        revision = this.#revision
        document = await this.#requireHost().getSharedSettings()
      } while (revision !== this.#revision)
      this.#reading = undefined
      this.#receive(parseSharedSettings(document))
      this.#retryMs = FIRST_RETRY_MS
    } catch (error) {
      // Reset `#reading` before rejecting, so that a caller that retries immediately starts a new read.
      this.#reading = undefined
      for (const waiter of this.#waiting.splice(0)) waiter.reject(error)
      this.#retry = setTimeout(() => void this.#read(), this.#retryMs)
      this.#retryMs = Math.min(2 * this.#retryMs, LONGEST_RETRY_MS)
    }
  }

  #receive(document: SharedSettings): void {
    const local = this.#local.read()
    const isFirst = !this.#hydrated
    const settings = isFirst
      ? this.#earlyChanges.reduce((changed, change) => ({ ...changed, ...change(changed) }), document)
      : { ...document, ...this.#unsavedChanges(document) }
    this.#saved = document
    this.#earlyChanges = []
    this.#hydrated = true
    const change = pickSettings(settings, (key) => !sameValue(settings[key], local[key]))
    if (isFirst || Object.keys(change).length > 0) this.#local.write(change, true)
    for (const waiter of this.#waiting.splice(0)) waiter.resolve()
    this.#noteHydration()
  }

  /** Returns the changes that the host doesn't have yet, applied to its latest document. */
  #unsavedChanges(document: SharedSettings): Partial<SharedSettings> {
    const local = this.#local.read()
    const changed = SHARED_SETTINGS_KEYS.filter((key) => !sameValue(local[key], this.#saved[key]))
    return Object.fromEntries(
      changed.map((key) => [key, rebaseChange(local[key], this.#saved[key], document[key])]),
    )
  }

  #apply(values: Partial<SharedSettings>): void {
    const current = this.#local.read()
    const change = pickSettings(values, (key) => key in values && !sameValue(values[key], current[key]))
    if (Object.keys(change).length > 0) this.#local.write(change, this.#hydrated)
  }
}

const undoChange = (current: unknown, refused: unknown, saved: unknown) =>
  sameValue(current, refused) ? saved : rebaseChange(current, refused, saved)

/** Returns the `wanted` settings. Absent ones are included as undefined, so that a setting can be removed. */
export function pickSettings(
  settings: Partial<SharedSettings>,
  wanted: (key: keyof SharedSettings) => boolean,
): Partial<SharedSettings> {
  return Object.fromEntries(SHARED_SETTINGS_KEYS.filter(wanted).map((key) => [key, settings[key]]))
}

function sameSettings(a: SharedSettings, b: SharedSettings): boolean {
  return SHARED_SETTINGS_KEYS.every((key) => sameValue(a[key], b[key]))
}

function sameValue(a: unknown, b: unknown): boolean {
  return a === b || JSON.stringify(a) === JSON.stringify(b)
}
