/*
 * Lays out a project's worktree settings in two parts. The base branch and the copied files are
 * shared: they are written through the group writers, and each has a notice for machines that
 * differ. The storage location and the two commands belong to this project alone and are written
 * directly. The multi-line settings all use one text area component, which hands its text to a
 * commit callback.
 */
import type { ReactNode } from 'react'
import type { Project } from '../../contracts/records/projects/project.ts'
import { TextArea } from '../../frame/controls/TextArea.tsx'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { parsePatternLines } from './parsePatternLines.ts'
import { getProject } from '../../state/selectors/records.ts'
import { setProjectScripts } from '../../threads/actions/projects/projectSettings.ts'
import { SettingsPage, SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { useEditedText } from '../widgets/useEditedText.ts'
import { setGroupWorktreeCopyPatterns } from './groupWriters.ts'
import { ProjectWorktreeBaseBranchSetting } from './ProjectWorktreeBaseBranchSetting.tsx'
import { ProjectWorktreeStorageSetting } from './ProjectWorktreeStorageSetting.tsx'
import { SettingDifferenceNotice } from './SettingDifferenceNotice.tsx'
import { SettingScopeNote } from './SettingScopeNote.tsx'

export function ProjectWorktreesSection({ project }: { project: Project }) {
  const { id, scripts } = project
  const code = <code className="font-mono" />
  // Text without any pattern is stored as undefined, which removes the list instead of keeping an
  // empty one.
  function setCopyPatterns(text: string): void {
    const patterns = parsePatternLines(text)
    setGroupWorktreeCopyPatterns(id, patterns.length > 0 ? patterns : undefined)
  }
  // Changes only this project, because the setup and cleanup commands may differ from machine to
  // machine.
  function setCommand(name: 'setupScript' | 'cleanupScript', text: string): void {
    // Takes the scripts from the store when the text is committed, not from the rendered project,
    // so that changes made since the last render aren't overwritten. The old command is left out
    // here and added again below only if there is a new one.
    const { [name]: _old, ...others } = getProject(id)?.scripts ?? { actions: [] }
    // Blank text spreads an empty string, which adds no key, so it deletes the command. Other text
    // is stored trimmed: " npm ci " becomes "npm ci".
    setProjectScripts(id, { ...others, ...(text.trim() && { [name]: text.trim() }) })
  }
  return (
    <SettingsPage title={t('Worktrees')}>
      <SettingScopeNote projectId={id} scope="shared" />
      <ProjectWorktreeBaseBranchSetting project={project} />
      <LinesSetting
        title={t('Copied files')}
        description={rich(
          'Ignored files that are copied to each new worktree, such as <code>.env</code>. One pattern per line.',
          { code },
        )}
        placeholder={'.env\n.env.*'}
        stored={scripts?.worktreeCopyPatterns?.join('\n') ?? ''}
        onCommit={setCopyPatterns}
      />
      <SettingDifferenceNotice
        projectId={id}
        setting={t('Copied files')}
        read={(member) => member.scripts?.worktreeCopyPatterns ?? []}
        onApplyEverywhere={() => setGroupWorktreeCopyPatterns(id, scripts?.worktreeCopyPatterns)}
      />
      <SettingScopeNote projectId={id} scope="environment" className="pt-4" />
      <ProjectWorktreeStorageSetting project={project} />
      <LinesSetting
        title={t('Setup command')}
        description={rich('Runs in each new worktree, such as <code>npm ci</code>.', { code })}
        placeholder="pnpm install"
        stored={scripts?.setupScript ?? ''}
        onCommit={(text) => setCommand('setupScript', text)}
      />
      <LinesSetting
        title={t('Cleanup command')}
        description={rich(
          'Runs in a worktree before it is removed, such as <code>docker compose down</code>.',
          { code },
        )}
        placeholder="rm -rf node_modules"
        stored={scripts?.cleanupScript ?? ''}
        onCommit={(text) => setCommand('cleanupScript', text)}
      />
    </SettingsPage>
  )
}

type LinesProps = {
  title: string
  description: ReactNode
  placeholder: string
  stored: string
  onCommit: (text: string) => void
}

/**
 * The row above the text area shows only the title and description. The title is repeated as the
 * area's accessible name, because the two aren't otherwise connected.
 */
function LinesSetting({ title, description, placeholder, stored, onCommit }: LinesProps) {
  const text = useEditedText(stored, onCommit)
  return (
    <div className="space-y-2">
      <SettingsRow title={title} description={description} />
      <TextArea
        {...text}
        fullWidth
        rows={3}
        aria-label={title}
        placeholder={placeholder}
        spellCheck={false}
        autoCapitalize="off"
        className="font-mono"
      />
    </div>
  )
}
