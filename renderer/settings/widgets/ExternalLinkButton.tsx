import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { openExternalWithToast } from '../../runtime/values/links.ts'

/** Shows nothing for a page that this build has no address of. */
export function ExternalLinkButton({ href, children }: { href: string | undefined; children: ReactNode }) {
  if (!href) return null
  return (
    <Button variant="ghost" onPress={() => openExternalWithToast(href)}>
      {children}
      <ExternalLink aria-hidden className="size-3.5 text-muted" />
    </Button>
  )
}
