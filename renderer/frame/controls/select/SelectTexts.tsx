import { t } from '../../text/t.ts'
import { MiddleCutText } from '../MiddleCutText.tsx'
import type { SelectOption } from './selectOption.ts'

/** The selected option on one line, as shown in the closed field. */
export function SelectedText({ option }: { option: SelectOption }) {
  return (
    <span className="flex min-w-0 items-center gap-2">
      {option.icon && <span className="menu-row__icon">{option.icon}</span>}
      <MiddleCutText text={option.label} />
    </span>
  )
}

/** An option as shown in the open list. */
export function OptionText({ option: { icon, label, detail } }: { option: SelectOption }) {
  return (
    <>
      {icon && <span className="menu-row__icon">{icon}</span>}
      <span className="flex min-w-0 flex-1 flex-col">
        <MiddleCutText text={label} className={detail ? 'font-medium' : ''} />
        {detail && <span className="truncate font-mono text-2xs text-muted">{detail}</span>}
      </span>
    </>
  )
}

export function NoOptions() {
  return <p className="px-2 py-1 text-muted">{t('Nothing to choose from')}</p>
}
