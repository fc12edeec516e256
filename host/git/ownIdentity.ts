/** For commits that never reach a branch, so that they work without a name of the user. */
export const OWN_IDENTITY = {
  GIT_AUTHOR_NAME: 'Quorvane',
  GIT_AUTHOR_EMAIL: 'quorvane@localhost',
  GIT_COMMITTER_NAME: 'Quorvane',
  GIT_COMMITTER_EMAIL: 'quorvane@localhost',
}
