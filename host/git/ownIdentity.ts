/**
 * The author of commits that never reach a branch, such as stashes. Git requires one even if the user hasn't
 * configured a name.
 */
export const OWN_IDENTITY = {
  GIT_AUTHOR_NAME: 'Quorvane',
  GIT_AUTHOR_EMAIL: 'quorvane@localhost',
  GIT_COMMITTER_NAME: 'Quorvane',
  GIT_COMMITTER_EMAIL: 'quorvane@localhost',
}
