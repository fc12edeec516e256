/*
 * Offers a menu that limits the profile to one account or to all. Outside, no filter is undefined,
 * but the menu needs an id for each entry, so a reserved id is swapped in on the way in and back
 * out on a change.
 */
import { Users } from 'lucide-react'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import type { AccountOption } from '../../../contracts/records/usage/profile.ts'
import { t } from '../../../frame/text/t.ts'
import { ProfileFilterMenu } from '../ProfileFilterMenu.tsx'

/**
 * Must not equal a real account key, because choosing that account would then clear the filter.
 */
export const ALL_ACCOUNTS_ID = '__all__'

type Props = {
  value: string | undefined
  options: readonly AccountOption[]
  onChange: (account: string | undefined) => void
}

export function AccountFilterMenu({ value = ALL_ACCOUNTS_ID, options, onChange }: Props) {
  // The selected device may not have this account, but the filter still applies, so keep it in the list.
  const isKnown = value === ALL_ACCOUNTS_ID || options.some(({ key }) => key === value)
  // Only the key is known for such an account, so it doubles as the label.
  const listed = isKnown ? options : [...options, { key: value, label: value }]
  const accounts = listed.map(({ key, label }) => ({
    id: key,
    label,
    icon: <AgentProviderIcon kind={key} fallbackLabel={label} />,
  }))
  return (
    <ProfileFilterMenu
      label={t('Accounts')}
      value={value}
      options={[
        { id: ALL_ACCOUNTS_ID, label: t('All accounts'), icon: <Users aria-hidden className="size-4" /> },
        ...accounts,
      ]}
      onChange={(id) => onChange(id === ALL_ACCOUNTS_ID ? undefined : id)}
    />
  )
}
