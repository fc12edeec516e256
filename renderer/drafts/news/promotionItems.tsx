import { AtSign, Star } from 'lucide-react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { openSystemBrowserUrl } from '../../runtime/values/links.ts'
import { serviceUrls } from '../../shell/serviceUrls.ts'
import type { NewsItem } from './newsItem.ts'

/**
 * Returns the requests to the user, such as starring the repository. Leaves out those whose web address isn't
 * set in this build, and those that the user has dismissed.
 */
export function buildPromotionItems(dismissed: readonly string[]): NewsItem[] {
  const { repository, productProfile, authorProfile } = serviceUrls()
  const promotions = [
    {
      id: 'github-star',
      address: repository,
      longDwell: true,
      icon: <Star />,
      content: t('Do you like Quorvane? A star helps others find it.'),
      action: { label: t('Star'), leadingIcon: <Star /> },
    },
    {
      id: 'x-quorvane',
      address: productProfile,
      longDwell: true,
      icon: <AtSign />,
      content: t("Follow Quorvane to hear what's coming next."),
      action: followAction(productProfile),
    },
    {
      id: 'x-creator',
      address: authorProfile,
      longDwell: false,
      icon: <AtSign />,
      content: t('Follow the person behind Quorvane.'),
      action: followAction(authorProfile),
    },
  ]
  return promotions.flatMap(({ id, address, action, ...item }): NewsItem[] => {
    if (!address || dismissed.includes(id)) return []
    const dismiss = () => useSharedSettingsStore.getState().dismissPromotion(id)
    const onPress = () => {
      ignoreFailure(openSystemBrowserUrl(address))
      dismiss()
    }
    return [
      {
        ...item,
        id: `promotion:${id}`,
        kind: 'promotion',
        category: 'promotion',
        subject: id,
        action: { ...action, emphasis: true, onPress },
        onDismiss: dismiss,
      },
    ]
  })
}

/** Returns the action for following a profile. The last part of its address is the account's name. */
function followAction(address: string | undefined) {
  const [name = ''] =
    parseUrl(address ?? '')
      ?.pathname.split('/')
      .filter(Boolean)
      .slice(-1) ?? []
  return { label: t('Follow {handle}', { handle: `@${name.replace(/^@/, '')}` }), external: true }
}
