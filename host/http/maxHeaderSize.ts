/**
 * Cookies know no ports: a browser sends along those of every other app on this machine. With the usual 16 KB, a few
 * large ones would have each request refused.
 */
export const MAX_HEADER_SIZE = 256 * 1024
