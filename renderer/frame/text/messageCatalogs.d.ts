/** Made by the build from `locales/`: every language but English, by its code. */
declare module 'virtual:message-catalogs' {
  import type { Messages } from '@lingui/core'

  const catalogs: Record<string, (() => Promise<{ default: Messages }>) | undefined>
  export default catalogs
}

/** Made by the build from the sentences in `host/`. */
declare module 'virtual:host-texts' {
  const texts: readonly (readonly [id: string, pattern: RegExp, names: readonly string[]])[]
  export default texts
}
