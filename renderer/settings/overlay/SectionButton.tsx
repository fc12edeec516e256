import type { ReactNode } from 'react'
import { FooterButton } from '../../sidebar/footer/FooterButton.tsx'
import type { SettingsSectionEntry } from '../sectionList.tsx'
import { preloadSettingsPage } from './sectionPages.ts'
import type { SectionLinkProps } from './SettingsSidebar.tsx'

type Props = SectionLinkProps & { entry: SettingsSectionEntry; isRail?: boolean; suffix?: ReactNode }

/** A row of the sidebar that opens a section. Only its icon is visible while the sidebar is collapsed. */
export function SectionButton({
  entry: { id, icon, label },
  isRail,
  suffix,
  activeSection,
  onSectionChange,
}: Props) {
  return (
    <FooterButton
      form={isRail ? 'right' : 'row'}
      {...{ icon, label, suffix }}
      isActive={id === activeSection}
      onPreload={() => preloadSettingsPage(id)}
      onPress={() => onSectionChange(id)}
    />
  )
}
