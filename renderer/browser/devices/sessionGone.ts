/** The HTTP statuses with which a host reports that a device session no longer exists. */
export const SESSION_GONE = [401, 403, 404, 410]
