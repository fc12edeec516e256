/*
 * A refresh copies only the rows of a host that changed since the last one. After an edit whose outcome nobody knows,
 * what is shown here may be wrong although the host's row stayed the same: then all rows are copied again.
 */

const marked = new Set<string>()

/** The host's rows must be copied anew, whether they changed or not. */
export function markHostRowsForReapply(connectionKey: string): void {
  marked.add(connectionKey)
}

/** Ask when a refresh begins, not when its answer comes: that one may be older than the mark. */
export function takeReapplyMark(connectionKey: string): boolean {
  return marked.delete(connectionKey)
}
