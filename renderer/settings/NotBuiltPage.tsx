import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'
import { settingsSectionLabel } from './sectionList.tsx'
import type { NamedSectionId } from './sections.ts'
import { SettingsPage } from './SettingsForm.tsx'

/** Stands in the table of pages for a section whose page is not built yet, and says so. */
export function notBuiltPage(section: NamedSectionId) {
  const Screen = notBuiltScreen(section)
  return function NotBuiltPage() {
    return (
      <SettingsPage title={settingsSectionLabel(section)} bodyClassName="py-16">
        <Screen />
      </SettingsPage>
    )
  }
}
