import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { t } from '../../frame/text/t.ts'

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']

/**
 * Validates the address of a sign-in page. It comes from the MCP server, and the user will enter a password
 * there.
 */
export function acceptSignInAddress(address: string, serverName: string): string {
  const url = parseUrl(address)
  const isPrivate =
    url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK.includes(url.hostname))
  if (url && isPrivate && !url.username && !url.password) return url.href
  throw new Error(t("The sign-in page of {name} isn't safe to open.", { name: serverName }))
}
