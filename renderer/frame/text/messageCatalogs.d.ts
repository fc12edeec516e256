/** Made by the build from `locales/`: every language but English, by its code. */
declare module 'virtual:message-catalogs' {
  import type { Messages } from '@lingui/core'

  /** A catalog has one member for each file of its language. */
  const catalogs: Record<string, (() => Promise<{ default: Record<string, Messages> }>) | undefined>
  export default catalogs
}
