import { ProjectScopeLabel } from '../../../settings/widgets/SettingsScopePicker.tsx'
import type { SkillTarget } from './skillTarget.ts'

type Props = { target: SkillTarget; globalLabel: string; purpose: string }

/** The chosen place on its button, which says what it is chosen for to those who can't see the page around it. */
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
