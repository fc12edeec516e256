import { ProjectScopeLabel } from '../../../settings/widgets/SettingsScopePicker.tsx'
import type { SkillTarget } from './skillTarget.ts'

type Props = { target: SkillTarget; globalLabel: string; purpose: string }

/**
 * The label of a button that selects whose skills are shown, or where to import skills. Screen readers also
 * read its `purpose`.
 */
export function SkillTargetLabel({ target, globalLabel, purpose }: Props) {
  return (
    <>
      <span className="sr-only">{purpose}</span>
      {target.project ? (
        <ProjectScopeLabel project={target.project} />
      ) : (
        <span className="truncate">{target.wslDistro ?? globalLabel}</span>
      )}
    </>
  )
}
