/** Why the host cannot start, in one sentence for the person who started it. */
export class StartError extends Error {
  override name = 'StartError'
}

/** Another process holds the data folder. It may be about to end, or have just begun. */
export class FolderTakenError extends StartError {}
