/** Why the host cannot start, in one sentence for the person who started it. */
export class StartError extends Error {
  override name = 'StartError'
}

export const diskFullAtStart = () => new StartError('The disk is full. Free some space, then start again.')

/** Another process holds the data folder. It may be about to end, or have just begun. */
export class FolderTakenError extends StartError {}
