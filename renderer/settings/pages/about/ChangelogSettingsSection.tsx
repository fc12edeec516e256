/*
 * Renders the release notes held in the what's-new store and asks the store to load them once,
 * when the page mounts. The component subscribes only to the list, so the notes appear as soon as
 * the store fills it. Until then the empty state is shown, with the same link to the full
 * changelog.
 */
import { ScrollText } from 'lucide-react'
import { useEffect } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { t } from '../../../frame/text/t.ts'
import { serviceUrls } from '../../../shell/serviceUrls.ts'
import { ReleaseNotesList } from '../../../shell/news/ReleaseNotesList.tsx'
import { useWhatsNewStore } from '../../../shell/news/useWhatsNewStore.ts'
import { settingsSectionLabel } from '../../sectionList.tsx'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { ExternalLinkButton } from '../../widgets/ExternalLinkButton.tsx'

export function ChangelogSettingsSection() {
  const releases = useWhatsNewStore((news) => news.releases)
  useEffect(() => {
    const { loadChangelog, markCurrentSeen } = useWhatsNewStore.getState()
    // The order matters: markCurrentSeen runs after the load has resolved, and a rejected load
    // skips it.
    ignoreFailure(loadChangelog().then(markCurrentSeen))
  }, [])
  const link = (
    <ExternalLinkButton href={serviceUrls().changelogPage}>{t('Full changelog')}</ExternalLinkButton>
  )
  return (
    <SettingsPage title={settingsSectionLabel('changelog')}>
      {releases.length > 0 ? (
        <ReleaseNotesList releases={releases} footer={<div className="pt-4">{link}</div>} />
      ) : (
        <EmptyState className="py-16" icon={ScrollText} title={t('There are no release notes.')}>
          {link}
        </EmptyState>
      )}
    </SettingsPage>
  )
}
