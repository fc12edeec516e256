/**
 * Resolves to true if `prepare` ran here, otherwise to false.
 */
export function prepareOnce(
  address: string,
  prepare: () => Promise<void>,
  onWaiting?: () => void,
): Promise<boolean>
