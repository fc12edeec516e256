import { ProjectScopeLabel } from '../../../settings/widgets/SettingsScopePicker.tsx'
import type { SkillTarget } from './skillTarget.ts'

export function SkillTargetLabel({ target, globalLabel }: { target: SkillTarget; globalLabel: string }) {
  if (target.project) return <ProjectScopeLabel project={target.project} />
  return <span className="truncate">{target.wslDistro ?? globalLabel}</span>
}
