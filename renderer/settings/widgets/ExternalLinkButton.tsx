import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { openExternalWithToast } from '../../runtime/values/links.ts'

/** Renders nothing if this build has no address for the page. */
export function ExternalLinkButton({ href, children }: { href: string | undefined; children: ReactNode }) {
  if (!href) return null
  return (
    <Button variant="ghost" onPress={() => openExternalWithToast(href)}>
      {children}
      <ExternalLink aria-hidden className="size-3.5 text-muted" />
    </Button>
  )
}
