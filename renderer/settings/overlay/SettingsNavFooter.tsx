/*
 * Draws the two buttons at the bottom of the sidebar. One flag, derived from the collapse state,
 * selects both the form of the buttons and whether the second one expands or collapses the
 * sidebar.
 */
import { ArrowLeft, PanelLeftClose, PanelLeftOpen } from 'lucide-react'
import { t } from '../../frame/text/t.ts'
import { FOOTER_SECTION_CLASS } from '../../shell/chrome/chromeClasses.ts'
import { useSidebarCollapse } from '../../shell/frame/useSidebarCollapse.ts'
import { FooterButton } from '../../sidebar/footer/FooterButton.tsx'

/** The footer of an overlay's sidebar: closes the overlay, and collapses or expands the sidebar. */
export function SettingsNavFooter({ onClose }: { onClose: () => void }) {
  const { isCollapsed, closingOverlay, collapse, expand } = useSidebarCollapse()
  // While the overlay is closing, the footer keeps its wide form even if the sidebar is collapsed.
  const isRail = isCollapsed && !closingOverlay
  const form = isRail ? 'right' : 'row'
  return (
    <div className={FOOTER_SECTION_CLASS}>
      <FooterButton form={form} icon={<ArrowLeft />} label={t('Back to app')} onPress={onClose} />
      {isRail ? (
        <FooterButton form={form} icon={<PanelLeftOpen />} label={t('Expand sidebar')} onPress={expand} />
      ) : (
        <FooterButton
          form={form}
          icon={<PanelLeftClose />}
          label={t('Collapse sidebar')}
          onPress={collapse}
        />
      )}
    </div>
  )
}
