/**
 * The HTTP statuses that mean that a device session no longer exists on the host, so it needn't be detached.
 */
export const SESSION_GONE = [401, 403, 404, 410]
