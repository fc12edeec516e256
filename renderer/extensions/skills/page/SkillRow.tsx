/*
 * Renders one skill of the settings list, with a button that opens it, its badges, its description
 * or the reason why it is invalid, and its path. It keeps no state: presses go to the parent's
 * callbacks, and the parent passes new data back. A mutable skill gets a switch and a delete
 * button, while any other shows where it comes from. The list item carries an id made of the root
 * and folder name, by which the parent finds the row again after a scan.
 */
import { Trash2 } from 'lucide-react'
import { canSwitchOn } from '../../../contracts/records/extensions/canSwitchOn.ts'
import type { SkillEntry } from '../../../contracts/records/extensions/skill.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../frame/text/t.ts'
import { SettingsBadge } from '../../../frame/controls/SettingsForm.tsx'
import type { ListedSkill } from './skillGroups.ts'
import { INVALID_SKILL_TEXTS, onlyHereLabel } from './skillTexts.ts'

type Props = {
  listed: ListedSkill
  /**
   * True while a change to this skill is running. It blocks the switch and the delete button, but
   * the skill can still be opened.
   */
  isBusy: boolean
  onOpen: () => void
  /**
   * Receives the state that the user wants, not the present one.
   */
  onEnabledChange: (enabled: boolean) => void
  onDelete: () => void
}

/** Returns an id that stays the same when a skill is turned on or off, although its folder changes. */
export const skillPlaceId = ({ rootPath, folderName }: SkillEntry) => `${rootPath}/${folderName}`

/**
 * `canSwitchOn` matters only for a skill that is off. One that is on can be turned off even if
 * `canSwitchOn` would refuse it.
 */
export function SkillRow({ listed, isBusy, onOpen, onEnabledChange, onDelete }: Props) {
  const { skill, name, description, pluginName } = listed
  const { enabled, mutable, invalidReason, absolutePath } = skill
  return (
    <li data-skill={skillPlaceId(skill)} className="flex items-center gap-3 py-2">
      <div className={`min-w-0 flex-1 text-xs text-muted ${enabled ? '' : 'opacity-70'}`}>
        <div className="flex min-w-0 flex-wrap items-center gap-x-2 gap-y-0.5">
          <button
            type="button"
            aria-label={t('Open {name}', { name })}
            className="truncate rounded-sm text-sm font-medium text-foreground outline-focus hover:underline focus-visible:outline-2"
            onClick={onOpen}
          >
            {name}
          </button>
          <SkillBadges listed={listed} />
        </div>
        {invalidReason ? (
          <p className="text-warning">{t(INVALID_SKILL_TEXTS[invalidReason])}</p>
        ) : (
          <p className="line-clamp-2">{description ?? t('No description.')}</p>
        )}
        <p className="truncate text-2xs" title={absolutePath}>
          {absolutePath}
        </p>
      </div>
      {mutable ? (
        <>
          <SwitchLabel
            aria-label={enabled ? t('Turn off {name}', { name }) : t('Turn on {name}', { name })}
            isSelected={enabled}
            isDisabled={isBusy || !(enabled || canSwitchOn(skill))}
            onChange={onEnabledChange}
          />
          <IconButton
            label={t('Delete {name}', { name })}
            tooltip={t('Delete')}
            isDisabled={isBusy}
            onPress={onDelete}
          >
            <Trash2 className="text-danger" />
          </IconButton>
        </>
      ) : (
        <span className="max-w-32 shrink-0 truncate text-xs text-muted">
          {pluginName ? t('From {pluginName}', { pluginName }) : t('Read-only')}
        </span>
      )}
    </li>
  )
}

/**
 * A skill that is both linked and already imported shows only the badge for the link. "Off"
 * appears only on skills that aren't mutable, because the others have a switch that shows their
 * state.
 */
function SkillBadges({ listed: { skill } }: { listed: ListedSkill }) {
  const { origin, availability, linked, importState, mutable, enabled } = skill
  return (
    <>
      {origin === 'built-in' && <SettingsBadge>{t('Built-in')}</SettingsBadge>}
      {origin === 'plugin' && <SettingsBadge>{t('Plugin')}</SettingsBadge>}
      {availability === 'quorvane' && <SettingsBadge>{onlyHereLabel()}</SettingsBadge>}
      {linked && <SettingsBadge>{t('Linked')}</SettingsBadge>}
      {importState === 'already-imported' && !linked && (
        <span className="text-2xs text-warning">{t('Already shared')}</span>
      )}
      {importState === 'conflict' && (
        <span className="text-2xs text-warning">{t('Differs from the shared one')}</span>
      )}
      {!mutable && !enabled && <SettingsBadge>{t('Off')}</SettingsBadge>}
    </>
  )
}
