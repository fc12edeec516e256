export const productNameForChannel = (channel: string | undefined): string =>
  channel === 'nightly' ? 'Quorvane Nightly' : 'Quorvane'

/** The title of a window. */
export const appName = productNameForChannel
