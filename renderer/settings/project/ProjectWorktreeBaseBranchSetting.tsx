/*
 * Lets the user choose the branch from which a project's new worktrees start. The options combine
 * a marker for the repository's default, the stored branch and the branches in the git status
 * store. While that store has no branches for the project, a refresh is requested. A choice goes
 * through the group writer to the synced copies, and the notice under the row compares those
 * copies.
 */
import { useEffect } from 'react'
import { listPickerBranches } from '../../composer/branches/listPickerBranches.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Select } from '../../frame/controls/select/Select.tsx'
import { t } from '../../frame/text/t.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { setGroupWorktreeBaseBranch } from './groupWriters.ts'
import { SettingDifferenceNotice } from './SettingDifferenceNotice.tsx'

/** Contains a null character, so that no branch can have the same name. */
const REPOSITORY_DEFAULT_BRANCH_OPTION = '\0repository-default'

export function ProjectWorktreeBaseBranchSetting({ project }: { project: Project }) {
  const { id, location, worktreeBaseBranch: stored } = project
  const list = useGitStatusStore((state) => state.branches[id])
  const isEmpty = !list?.branches.length
  // Depends on whether the list is empty, not on the list itself, so a refresh that again finds no
  // branches doesn't start another one.
  useEffect(() => {
    if (isEmpty) ignoreFailure(refreshProjectGitStatus({ id, location }, 'manual', 'full'))
  }, [isEmpty, id, location])

  const listed = listPickerBranches(list, [], '').flatMap((item) =>
    item.type === 'branch' ? item.branch.name : [],
  )
  // A stored branch that isn't listed goes first, so that the select still has an option for its
  // value: "dev" with the list "main" gives "dev", "main". The set keeps two options from sharing
  // an id.
  const names = new Set(stored && !listed.includes(stored) ? [stored, ...listed] : listed)
  const title = t('Base branch')
  return (
    <>
      <SettingsRow title={title} description={t('New worktrees start from this branch.')}>
        <Select
          aria-label={title}
          className="w-60"
          options={[
            { id: REPOSITORY_DEFAULT_BRANCH_OPTION, label: t("The repository's default") },
            ...[...names].map((name) => ({ id: name, label: name })),
          ]}
          value={stored ?? REPOSITORY_DEFAULT_BRANCH_OPTION}
          onChange={(name) =>
            setGroupWorktreeBaseBranch(id, name === REPOSITORY_DEFAULT_BRANCH_OPTION ? undefined : name)
          }
        />
      </SettingsRow>
      <SettingDifferenceNotice
        projectId={id}
        setting={title}
        read={(member) => member.worktreeBaseBranch}
        onApplyEverywhere={() => setGroupWorktreeBaseBranch(id, stored)}
      />
    </>
  )
}
