export const productNameForChannel = (channel: string | undefined): string =>
  channel === 'nightly' ? 'Quorvane Nightly' : 'Quorvane'

/** The app's name, which is also the title of its windows. */
export const appName = productNameForChannel
