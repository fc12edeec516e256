/** An error that prevents the host from starting. The user sees only its message, without a stack trace. */
export class StartError extends Error {
  override name = 'StartError'
}

export const diskFullAtStart = () => new StartError('The disk is full. Free some space, then start again.')

export const damagedAtStart = (file: string, reason: string) =>
  new StartError(
    `The data file ${file} cannot be read (${reason}). It was left as it is: move it away, with the files whose names begin with its name, and put a backup in its place or begin anew.`,
  )

/** Another process is using the data folder. It may be about to end, or have just started. */
export class FolderTakenError extends StartError {}
