/** Answers after which a device session no longer exists at the host, so that there is nothing left to detach. */
export const SESSION_GONE = [401, 403, 404, 410]
