import {
  LOCAL_FILE_LINK_BASE,
  LOCAL_FOLDER_LINK_BASE,
  parseLocalLinkUrl,
} from '../../../agents/transcript/localLinks.ts'
import { getProviderTranscriptHooks } from '../../../agents/transcript/providerTranscriptHooks.ts'
import { parseProjectPathRef } from '../../projectPathRef.ts'
import type { MessageLinks } from '../../../state/docks/resolveLinkTarget.ts'
import { scanMarkdownLinks } from './scanMarkdownLinks.ts'

/** How the list of a thread's files finds links in the messages. */
export const messageLinks: MessageLinks = {
  listAddresses: (markdown) =>
    scanMarkdownLinks(markdown).flatMap(({ kind, href }) => (kind === 'link' ? href : [])),
  formatterFor: (agentKind) => getProviderTranscriptHooks(agentKind)?.formatTranscriptMarkdown,
  parseLocalLink: (address) =>
    parseLocalLinkUrl(address) ??
    ([LOCAL_FILE_LINK_BASE, LOCAL_FOLDER_LINK_BASE].some((base) => address.startsWith(base))
      ? 'unreadable'
      : undefined),
  parseProjectPath: (text) => parseProjectPathRef(text),
}
