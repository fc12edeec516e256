/*
 * The one marker for what is not built yet. A search for `notBuilt` lists all of it: functions that reject,
 * and views that render nothing until their turn comes.
 */

export class NotBuiltError extends Error {
  override name = 'NotBuiltError'

  constructor(feature: string) {
    super(`Not built yet: ${feature}.`)
  }
}

export function notBuilt(feature: string): Promise<never> {
  return Promise.reject(new NotBuiltError(feature))
}

/** Stands at a screen's final place and renders nothing. */
export function notBuiltView<Props = object>(feature: string): (props: Props) => null {
  const View = (_props: Props) => null
  View.displayName = `NotBuilt(${feature})`
  return View
}

/** The default of a port whose owner is not built: the caller does without the feature. */
export function notBuiltPort<Default>(_feature: string, meanwhile: Default): Default {
  return meanwhile
}
